import { LayoutGrid } from 'lucide-react'
import type { LucideIcon } from '../../ui/Icon'

interface NavigationItem {
  label: string
  href: string
  icon: LucideIcon
}

/** What the sidebar leads to. An entry comes with its page. */
export const navigation: NavigationItem[] = [{ label: '我的画布', href: '/', icon: LayoutGrid }]

interface SettingsTab {
  key: string
  label: string
}

/** The tabs below `/settings`, the first one being the default. A tab comes with its panel. */
export const settingsTabs: SettingsTab[] = []
