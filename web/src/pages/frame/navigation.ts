import { ChartNoAxesColumn, LayoutGrid, SlidersHorizontal } from 'lucide-react'
import { addresses } from '../../host/addresses'
import type { LucideIcon } from '../../ui/Icon'

interface NavigationItem {
  label: string
  href: string
  icon: LucideIcon
}

/** What the sidebar leads to. An entry comes with its page. */
export const navigation: NavigationItem[] = [
  { label: '我的画布', href: addresses.library, icon: LayoutGrid },
  { label: '调用统计', href: addresses.statistics, icon: ChartNoAxesColumn },
  { label: '模型与服务', href: addresses.settings, icon: SlidersHorizontal },
]

interface SettingsTab {
  key: string
  label: string
}

/** The tabs below `/settings`, the first one being the default. A tab comes with its panel. */
export const settingsTabs: SettingsTab[] = [
  { key: 'providers', label: '供应商' },
  { key: 'models', label: '模型' },
  { key: 'wallet', label: '账户与充值' },
  { key: 'storage', label: '保存位置' },
  { key: 'shared-library', label: '共享资源库' },
  { key: 'updates', label: '软件更新' },
]
