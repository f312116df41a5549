import { spawn, spawnSync } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'

const engine = 'libpinyin'

/** Lets all windows of this display type Chinese by pinyin. */
export default async function startInputMethod(): Promise<() => void> {
  const daemon = spawn('ibus-daemon', ['--panel', 'disable'], { stdio: 'ignore' })
  const ask = (...words: string[]) => spawnSync('ibus', ['engine', ...words], { encoding: 'utf8' })
  // Its status tells nothing.
  for (let tries = 0; ask().stdout.trim() !== engine; tries += 1) {
    if (tries === 50) throw new Error('ibus has no pinyin')
    ask(engine)
    await wait(100)
  }
  return () => void daemon.kill()
}
