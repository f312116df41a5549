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
