import { type ReactNode, useEffect, useRef } from 'react'
import { addresses } from '../../host/addresses'
import { useAddress } from '../../host/router'
import { applyTheme, currentTheme, followSystemTheme } from '../../host/theme'
import { Icon } from '../../ui/Icon'
import { Indicator } from '../../ui/Indicator'
import { Link } from '../../ui/Link'
import { usePressFeedback } from '../../ui/press-feedback'
import './frame.css'
import { navigation, settingsTabs } from './navigation'
import { SettingsTabs } from './SettingsTabs'
import { ThemeSwitch } from './ThemeSwitch'
import { UpdateButton } from './UpdateButton'

/** What surrounds every page: the theme, and a sidebar unless the editor takes the whole window. */
export function Frame({ children }: { children: ReactNode }) {
  const { path } = useAddress()
  useEffect(() => {
    applyTheme(currentTheme())
    return followSystemTheme()
  }, [])
  return path === addresses.editor ? children : <WithSidebar path={path}>{children}</WithSidebar>
}

function WithSidebar({ path, children }: { path: string; children: ReactNode }) {
  const frame = useRef<HTMLDivElement>(null)
  usePressFeedback(frame)
  const showsTabs = path === addresses.settings && settingsTabs.length > 0
  const current = navigation.find(({ href }) => isCurrent(href, path))
  return (
    <div ref={frame} className="frame">
      <aside className="sidebar">
        <Link className="brand" href={addresses.library} aria-label="澄岚云笺首页">
          <img src="/icon.svg" width={38} height={38} alt="" />
          澄岚云笺
        </Link>
        <nav aria-label="软件导航" className={showsTabs ? 'has-tabs' : undefined}>
          {navigation.map(({ label, href, icon }) => (
            <Link key={href} href={href} aria-current={href === current?.href ? 'page' : undefined}>
              <Icon of={icon} />
              {label}
            </Link>
          ))}
          <Indicator current={current?.href ?? null} />
        </nav>
        {showsTabs && <SettingsTabs />}
        <footer>
          <ThemeSwitch />
          {settingsTabs.some(({ key }) => key === 'updates') && <UpdateButton />}
          <p className="workspace">本地工作空间</p>
        </footer>
      </aside>
      {children}
    </div>
  )
}

function isCurrent(href: string, path: string): boolean {
  if (href === addresses.library) return path === href || path === addresses.olderLibrary
  // The history is reached from there.
  if (href === addresses.statistics && path === addresses.history) return true
  return path.startsWith(href)
}
