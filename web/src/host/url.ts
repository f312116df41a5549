export function parseUrl(address: string | URL, base: string): URL | null {
  return URL.canParse(address, base) ? new URL(address, base) : null
}

/** A part of an address as people read it; as it stands when it is not well encoded. */
export function decodePart(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
