import { useState } from 'react'
import type { ThemePreference } from '../../host/shell'
import { chooseTheme, currentTheme } from '../../host/theme'
import { ErrorLine } from '../../ui/Field'
import { Indicator } from '../../ui/Indicator'

const choices: [ThemePreference, string][] = [
  ['light', '亮色'],
  ['dark', '暗色'],
  ['system', '跟随系统'],
]

export function ThemeSwitch() {
  const [chosen, setChosen] = useState(currentTheme)
  const [failed, setFailed] = useState(false)

  const choose = (theme: ThemePreference) => {
    setChosen(theme)
    setFailed(false)
    chooseTheme(theme).catch(() => setFailed(true))
  }

  return (
    <>
      <div className="theme-switch" role="group" aria-label="外观模式">
        {choices.map(([theme, label]) => (
          <button
            key={theme}
            type="button"
            aria-pressed={theme === chosen}
            onClick={() => choose(theme)}
          >
            {label}
          </button>
        ))}
        <Indicator current={chosen} />
      </div>
      <ErrorLine>{failed && '主题未能保存，重启后可能恢复。'}</ErrorLine>
    </>
  )
}
