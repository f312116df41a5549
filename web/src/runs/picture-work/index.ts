import type { Answer, Operations, Order } from './worker'
import PictureWorker from './worker?worker&inline'

/**
 * Works on a whole picture beside the page, which stays responsive. Each piece of work has a worker of its own: with it
 * goes all memory that the pictures took.
 */
export function workOnPicture<Name extends keyof Operations>(
  name: Name,
  input: Parameters<Operations[Name]>,
  signal?: AbortSignal,
): ReturnType<Operations[Name]> {
  const done = new Promise((resolve, reject) => {
    signal?.throwIfAborted()
    const worker = new PictureWorker()
    const end = () => {
      worker.terminate()
      signal?.removeEventListener('abort', stop)
    }
    const stop = () => {
      end()
      reject(signal?.reason)
    }
    signal?.addEventListener('abort', stop)
    worker.onmessage = ({ data }: MessageEvent<Answer>) => {
      end()
      if ('error' in data) reject(new Error(data.error))
      else resolve(data.result)
    }
    worker.onerror = () => {
      end()
      reject(new Error('图片处理失败，请重试'))
    }
    worker.postMessage({ name, input } satisfies Order)
  })
  return done as ReturnType<Operations[Name]>
}
