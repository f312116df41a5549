import { CanvasLimits } from '../../model/limits'
import { characterCount } from '../../model/text'

/** Families that every browser has, by what the user reads. */
export const genericFamilies = [
  { value: '', label: '系统默认' },
  { value: 'sans-serif', label: '无衬线' },
  { value: 'serif', label: '衬线' },
  { value: 'monospace', label: '等宽' },
]

/** The CSS font of a note; undefined for the page's own. */
export function fontStack(family?: string): string | undefined {
  if (!family) return undefined
  if (genericFamilies.some(({ value }) => value === family)) return family
  return `${JSON.stringify(family)}, system-ui, sans-serif`
}

type LocalFonts = () => Promise<{ family: string }[]>

/** Not every browser tells of them. */
export const localFonts = (): LocalFonts | undefined =>
  (window as { queryLocalFonts?: LocalFonts }).queryLocalFonts

/** The font families of this computer. Throws what the user reads. */
export async function readLocalFamilies(read: LocalFonts): Promise<string[]> {
  const fonts = await read().catch((error: Error) => {
    const isRefused = error.name === 'NotAllowedError' || error.name === 'SecurityError'
    throw new Error(isRefused ? '请在浏览器中允许访问本机字体' : '暂时无法读取本机字体')
  })
  const names = fonts
    .map(({ family }) => family.trim())
    .filter(
      name =>
        name && characterCount(name) <= CanvasLimits.fontFamilyLength && !/\p{Cc}/u.test(name),
    )
  if (names.length === 0) throw new Error('没有找到本机字体')
  return [...new Set(names)].sort(new Intl.Collator('zh-CN', { numeric: true }).compare)
}
