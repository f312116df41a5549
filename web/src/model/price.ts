import type { ModelEntry } from './models/catalog'
import { imagePrice } from './models/traits'

/** "¥0.20", "¥0.0135": two decimals, and more where a price has them. Sums take only two. */
export function formatYuan(yuan: number, maxDecimals: 2 | 4 = 4): string {
  const amount = Math.abs(yuan).toLocaleString('zh-CN', {
    minimumFractionDigits: 2,
    maximumFractionDigits: maxDecimals,
    useGrouping: false,
  })
  return `${yuan < 0 ? '−' : ''}¥${amount}`
}

/** What an order of pictures is said to cost, by the prices in the settings; undefined when they name none. */
export function expectedPrice(
  model: ModelEntry | undefined,
  resolution: string,
  unit = '',
): string | undefined {
  const price = model && imagePrice(model, resolution)
  return price == null ? undefined : `预计 ${formatYuan(price)}${unit}`
}

/** Behind a price: each layer is paid. */
export const perLayer = ' / 层'
