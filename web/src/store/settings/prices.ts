import type { Prices, ServiceModel, SettingsView } from '../../api/settings'
import { formatYuan } from '../../model/price'
import { connectionName, routesOf } from './routes'

export const priceSizes = ['1K', '2K', '4K'] as const
export type PriceSize = (typeof priceSizes)[number]

/** Prices stay texts until they are saved. */
export type PriceTexts = Record<PriceSize, string>

export interface PriceRow {
  key: string
  model: ServiceModel
  connectionId: string
  connection: string
  isBackup: boolean
  stored: PriceTexts
}

/** One row for every route of every image model. */
export const priceRows = (view: SettingsView): PriceRow[] =>
  view.models
    .filter(({ kind }) => kind === 'image')
    .flatMap(model =>
      routesOf(view, model.id).map(({ connectionId, imagePricesYuan }, index) => ({
        key: JSON.stringify([model.id, connectionId, index]),
        model,
        connectionId,
        connection: connectionName(view, connectionId) ?? '已移除',
        isBackup: index > 0,
        stored: textsOf(imagePricesYuan),
      })),
    )

const textsOf = (prices?: Prices | null): PriceTexts => {
  const text = (size: PriceSize) => String(prices?.[size] ?? '')
  return { '1K': text('1K'), '2K': text('2K'), '4K': text('4K') }
}

export type PriceEdits = ReadonlyMap<string, PriceTexts>

export const pricesOf = (row: PriceRow, edits: PriceEdits): PriceTexts =>
  edits.get(row.key) ?? row.stored

export const isPriceChanged = (row: PriceRow, edits: PriceEdits, size: PriceSize): boolean =>
  pricesOf(row, edits)[size].trim() !== row.stored[size]

export const isRowChanged = (row: PriceRow, edits: PriceEdits): boolean =>
  edits.has(row.key) && priceSizes.some(size => isPriceChanged(row, edits, size))

/** Null for no price, undefined for a wrong one. */
export function readPrice(text: string): number | null | undefined {
  const price = text.trim()
  if (!price) return null
  return /^\d+(?:\.\d{1,4})?$/.test(price) && Number(price) <= 1_000_000 ? Number(price) : undefined
}

export const priceRule = '请输入 0 到 1,000,000 之间的金额，最多 4 位小数'

/** The changed rows as the server takes them. Throws with the place of the first wrong price. */
export const priceUpdates = (rows: PriceRow[], edits: PriceEdits) =>
  rows
    .filter(row => isRowChanged(row, edits))
    .map(row => {
      const imagePricesYuan: Prices = {}
      for (const size of priceSizes) {
        const price = readPrice(pricesOf(row, edits)[size])
        if (price === undefined) {
          throw new Error(`${row.model.label} · ${row.connection} · ${size} ${priceRule}`)
        }
        if (price !== null) imagePricesYuan[size] = price
      }
      return { modelId: row.model.id, connectionId: row.connectionId, imagePricesYuan }
    })

/** The lowest price of a route for a list: "¥0.12 起". */
export function priceLabel(prices?: Prices | null): string {
  const set = priceSizes.map(size => prices?.[size]).filter(price => typeof price === 'number')
  if (set.length === 0) return '设置价格'
  const lowest = Math.min(...set)
  return `${formatYuan(lowest)}${set.some(price => price !== lowest) ? ' 起' : ''}`
}
