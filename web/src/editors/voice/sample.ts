const maxBytes = 20 * 1024 * 1024
const readTime = 15_000

/** The length of a recording in seconds, as far as the browser can tell. */
function readDuration(file: File): Promise<number> {
  const address = URL.createObjectURL(file)
  const audio = new Audio()
  return new Promise<number>((resolve, reject) => {
    const fail = (message: string) => () => reject(new Error(message))
    setTimeout(fail('音频样本读取超时，请换一个文件'), readTime)
    audio.onerror = fail('无法读取音频样本，请使用有效的 MP3、M4A 或 WAV')
    audio.onloadedmetadata = () => resolve(audio.duration)
    audio.preload = 'metadata'
    audio.src = address
  }).finally(() => URL.revokeObjectURL(address))
}

/** Throws what is wrong with the recording for a new voice. */
export async function checkSample(
  file: File | undefined,
  durationOf: typeof readDuration = readDuration,
): Promise<File> {
  if (!file) throw new Error('请选择音频样本')
  if (!/\.(mp3|m4a|wav)$/i.test(file.name)) throw new Error('音频样本仅支持 MP3、M4A 或 WAV')
  if (file.size === 0 || file.size > maxBytes) throw new Error('音频样本需大于 0 且不超过 20 MB')
  const duration = await durationOf(file)
  if (!(duration >= 10 && duration <= 300)) throw new Error('音频样本需为 10 秒到 5 分钟')
  return file
}
