import relay from '@models/relay.json'

export interface RelayKey {
  name: string
  apiKey: string
}

const maxKeys = 20
const { keyPrefix, tokenPrefix, reservedKeyWords } = relay
const keyForm = new RegExp(`^${keyPrefix}[\\w-]{16,128}$`)
const reservedKey = new RegExp(`^${keyPrefix}(?:${reservedKeyWords.join('|')})[-_]`, 'i')
const controlCharacter = /\p{Cc}/u
/** Nobody sees them, and pages let them be copied. */
const invisible = /\p{Cf}/gu

export const filledLines = (text: string): string[] =>
  text
    .replace(invisible, '')
    .split(/\r?\n/)
    .map(line => line.trim())
    .filter(Boolean)

/** The keys as the relay's own page copies them: one a line, a name and a tab before it if it has one. */
export function readRelayKeys(text: string): RelayKey[] {
  const lines = filledLines(text)
  if (lines.length === 0 || lines.length > maxKeys) {
    throw new Error(`请一次粘贴 1 至 ${maxKeys} 个 SUXI 密钥`)
  }
  const keys = new Map<string, RelayKey>()
  lines.forEach((line, index) => {
    const key = readLine(line)
    if (!key) {
      throw new Error(`第 ${index + 1} 行格式有误，请从 SUXI 复制完整的 API 密钥`)
    }
    if (!keys.has(key.apiKey)) keys.set(key.apiKey, key)
  })
  return [...keys.values()]
}

function readLine(line: string): RelayKey | null {
  const end = line.lastIndexOf('\t')
  const apiKey = line.slice(end + 1).trim()
  const name = line.slice(0, Math.max(end, 0)).trim()
  const lower = name.toLowerCase()
  const isNamed =
    [...name].length <= 64 &&
    !controlCharacter.test(name) &&
    !lower.includes(keyPrefix) &&
    !lower.includes(tokenPrefix)
  return isNamed && keyForm.test(apiKey) && !reservedKey.test(apiKey) ? { name, apiKey } : null
}
