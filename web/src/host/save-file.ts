/** Gives the user a file: to the folder for exports, or as a download of the browser. False when given up. */
export async function saveFile(blob: Blob, name: string): Promise<boolean> {
  if (window.marvellumDesktop) {
    const answer = await window.marvellumDesktop.saveBlob(blob, name)
    return answer?.saved === true && !answer.canceled
  }
  const link = document.createElement('a')
  link.href = URL.createObjectURL(blob)
  link.download = name
  link.click()
  // The browser reads the address after the click has returned.
  window.setTimeout(() => URL.revokeObjectURL(link.href), 60_000)
  return true
}
