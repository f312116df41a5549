import { settingsAddress } from '../../host/addresses'
import { router, useAddress } from '../../host/router'
import { Indicator } from '../../ui/Indicator'
import { isComposing, moveByKey } from '../../ui/keys'
import { settingsTabs } from './navigation'

/** The key of the tab that the address names, else of the first one. */
export function useSettingsTab(): string | undefined {
  const wanted = useAddress().query.get('tab')
  return (settingsTabs.find(({ key }) => key === wanted) ?? settingsTabs[0])?.key
}

export const settingsTabId = (key: string) => `settings-tab-${key}`

export function SettingsTabs() {
  const current = useSettingsTab()
  const open = (key: string) => router.replace(settingsAddress(key), { scroll: false })

  const move = (event: React.KeyboardEvent) => {
    const index = settingsTabs.findIndex(({ key }) => key === current)
    const target = isComposing(event) ? null : moveByKey(event.key, index, settingsTabs.length)
    if (target === null) return
    event.preventDefault()
    const { key } = settingsTabs[target]
    open(key)
    document.getElementById(settingsTabId(key))?.focus()
  }

  return (
    <div
      className="settings-tabs"
      role="tablist"
      aria-label="设置分类"
      aria-orientation="vertical"
      onKeyDown={move}
    >
      {settingsTabs.map(({ key, label }) => (
        <button
          key={key}
          id={settingsTabId(key)}
          type="button"
          role="tab"
          aria-selected={key === current}
          aria-controls="settings-panel"
          tabIndex={key === current ? 0 : -1}
          onClick={() => open(key)}
        >
          {label}
        </button>
      ))}
      <Indicator current={current ?? null} />
    </div>
  )
}
