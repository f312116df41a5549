import type { ThemePreference } from './shell'

const storageKey = 'marvellum-theme'
const systemIsDark = () => window.matchMedia('(prefers-color-scheme: dark)')

function asPreference(value: unknown): ThemePreference {
  return value === 'light' || value === 'dark' ? value : 'system'
}

/** What the window was told, else what this browser was told last. */
export function storedTheme(): ThemePreference {
  if (window.marvellumAppearance) return asPreference(window.marvellumAppearance.initialTheme)
  try {
    return asPreference(window.localStorage.getItem(storageKey))
  } catch {
    return 'system'
  }
}

/** Colours the whole page. */
export function applyTheme(preference: ThemePreference): void {
  const shown = preference === 'system' ? (systemIsDark().matches ? 'dark' : 'light') : preference
  const root = document.documentElement
  root.dataset.desktopThemePreference = preference
  root.dataset.desktopTheme = shown
  root.style.colorScheme = shown
}

export function currentTheme(): ThemePreference {
  return asPreference(document.documentElement.dataset.desktopThemePreference)
}

/** Applies and remembers the choice. Rejects when the desktop window could not store it. */
export async function chooseTheme(preference: ThemePreference): Promise<void> {
  applyTheme(preference)
  try {
    window.localStorage.setItem(storageKey, preference)
  } catch {
    // A browser without storage forgets the choice at the next start.
  }
  await window.marvellumAppearance?.setTheme(preference)
}

/** Keeps a page that follows the system in step with it. Returns the function that stops this. */
export function followSystemTheme(): () => void {
  const system = systemIsDark()
  const follow = () => {
    if (currentTheme() === 'system') applyTheme('system')
  }
  system.addEventListener('change', follow)
  return () => system.removeEventListener('change', follow)
}
