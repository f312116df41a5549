/** A random UUID, version 4. `crypto.randomUUID` is missing where the page has no secure origin. */
export function newId(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(16))
  bytes[6] = (bytes[6] & 0x0f) | 0x40
  bytes[8] = (bytes[8] & 0x3f) | 0x80
  return hyphenated(Array.from(bytes, byte => byte.toString(16).padStart(2, '0')).join(''))
}

/**
 * The UUID that belongs to these words, always the same one. Windows that bring in the same result so give its parts the
 * same ids.
 */
export function idFor(...parts: readonly (string | number)[]): string {
  // FNV-1a with 128 bits
  let hash = 0x6c62272e07bb014262b821756295c58dn
  for (const byte of new TextEncoder().encode(parts.join(' '))) {
    hash = BigInt.asUintN(128, (hash ^ BigInt(byte)) * 0x1000000000000000000013bn)
  }
  return hyphenated(hash.toString(16).padStart(32, '0'))
}

const hyphenated = (digits: string) =>
  digits.replace(/(.{8})(.{4})(.{4})(.{4})(.{12})/, '$1-$2-$3-$4-$5')
