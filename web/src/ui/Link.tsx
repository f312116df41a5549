import type { AnchorHTMLAttributes, MouseEvent } from 'react'
import { router } from '../host/router'

export interface LinkProps extends AnchorHTMLAttributes<HTMLAnchorElement> {
  href: string
  /** Takes the place of the current history entry. */
  replace?: boolean
  /** False keeps the scroll position. */
  scroll?: boolean
  /** What the page waits for before it is left. */
  before?: () => Promise<unknown>
}

/** An anchor whose plain click stays inside the page. */
export function Link({ href, replace, scroll, before, onClick, ...rest }: LinkProps) {
  const follow = (event: MouseEvent<HTMLAnchorElement>) => {
    onClick?.(event)
    if (event.defaultPrevented || !isPlainClick(event)) return
    const anchor = event.currentTarget
    if (anchor.origin !== window.location.origin) return
    event.preventDefault()
    const go = () => router[replace ? 'replace' : 'push'](anchor.href, { scroll })
    if (before) before().then(go)
    else go()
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
