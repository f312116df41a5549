import type { AnchorHTMLAttributes, MouseEvent } from 'react'
import { router } from '../host/router'

export interface LinkProps extends AnchorHTMLAttributes<HTMLAnchorElement> {
  href: string
  /** Takes the place of the current history entry. */
  replace?: boolean
  /** False keeps the scroll position. */
  scroll?: boolean
}

/** An anchor whose plain click stays inside the page. */
export function Link({ href, replace, scroll, onClick, ...rest }: LinkProps) {
  const follow = (event: MouseEvent<HTMLAnchorElement>) => {
    onClick?.(event)
    if (event.defaultPrevented || !isPlainClick(event)) return
    const anchor = event.currentTarget
    if (anchor.origin !== window.location.origin) return
    event.preventDefault()
    if (replace) router.replace(anchor.href, { scroll })
    else router.push(anchor.href, { scroll })
  }
  return <a href={href} onClick={follow} {...rest} />
}

function isPlainClick(event: MouseEvent<HTMLAnchorElement>): boolean {
  const { target } = event.currentTarget
  return (
    event.button === 0 &&
    !(event.metaKey || event.ctrlKey || event.shiftKey || event.altKey) &&
    (target === '' || target === '_self') &&
    !event.currentTarget.hasAttribute('download')
  )
}
