/** The bytes of a picture, film or mask of the canvas. `failure` is the text for the user. */
export async function readFile(
  request: typeof fetch,
  address: string,
  failure: string,
  signal?: AbortSignal,
): Promise<Blob> {
  const answer = await request(address, { signal }).catch(error => {
    signal?.throwIfAborted()
    // The browser's own text for a broken connection is no help to the user.
    throw error instanceof TypeError ? new Error(failure) : error
  })
  if (!answer.ok) throw new Error(failure)
  return answer.blob()
}

export const pngFile = (content: Blob, name: string) =>
  new File([content], name, { type: 'image/png' })

const endings: Readonly<Record<string, string>> = { 'image/jpeg': 'jpg', 'image/svg+xml': 'svg' }

/** A picture under the type that it has, with the ending that belongs to it. */
export function pictureFile(content: Blob, name: string): File {
  const declared = content.type.split(';')[0]
  const type = declared.startsWith('image/') ? declared : 'image/png'
  return new File([content], `${name}.${endings[type] ?? type.slice('image/'.length)}`, { type })
}
