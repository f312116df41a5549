import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

const build = join(import.meta.dirname, '../../../build')

/** Where the server is, and what opens it. */
export interface Connection {
  origin: string
  token: string
}

export interface Start {
  withServices?: boolean
  /** Opens the program's own window, whose page then tells the connection. */
  window?: { environment: NodeJS.ProcessEnv; connect(): Promise<Connection> }
}

export interface Program {
  origin: string
  /** The folder with its data. */
  dataRoot: string
  /** Opens the page for the first time; the server then sets its cookie. */
  startAddress: string
  /** Calls the API as the page does, by path. */
  request: typeof fetch
  /** From now on the played AI services take orders and answer none, until the returned function is called. */
  holdServices: () => () => void
  stop: () => Promise<void>
}

/**
 * Plays the AI services, a second or two for each picture, and gives the profile a connection to them with models of every kind. Resolves
 * when they answer.
 */
async function startServices(folder: string, profile: string): Promise<ChildProcess> {
  for (const path of [folder, profile]) mkdirSync(path, { recursive: true })
  const services = spawn(`${build}/release/ai_services`, [folder, '1500', profile], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let ports = ''
  for await (const text of services.stdout) {
    ports += text
    if (ports.split('\n').length > 2) break // the ports for HTTP and HTTPS
  }
  return services
}

/** Starts the built program on a profile of its own, beside played AI services when asked for. */
export async function startProgram({ withServices, window }: Start = {}): Promise<Program> {
  const binary = [process.env.LUMETRA, `${build}/release/lumetra`, `${build}/debug/lumetra`].find(
    path => path && existsSync(path),
  )
  if (!binary) throw new Error('Build the program first: cmake --build --preset release')

  const folder = mkdtempSync(join(tmpdir(), 'lumetra-page-'))
  const readyFile = join(folder, 'ready.json')
  const profile = join(folder, 'profile')
  const secure = {
    SSL_CERT_FILE: join(folder, 'services/certificate.pem'),
    LUMETRA_PROVIDER_HOSTS: join(folder, 'services/hosts.json'),
  }
  const services = withServices ? await startServices(join(folder, 'services'), profile) : undefined
  const ownToken = 'browser-test-'.padEnd(32, '0')
  const headless = ['--headless', '--session-token', ownToken, '--ready-file', readyFile]
  const program = spawn(binary, ['--profile', profile, ...(window ? [] : headless)], {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, ...(services && secure), ...window?.environment },
  })
  async function connect(): Promise<Connection> {
    while (!existsSync(readyFile)) {
      if (program.exitCode !== null) throw new Error(`The program ended with ${program.exitCode}`)
      await wait(20)
    }
    return { origin: JSON.parse(readFileSync(readyFile, 'utf8')).origin, token: ownToken }
  }
  async function stop(): Promise<void> {
    await ended(program)
    if (services) await ended(services)
    rmSync(folder, { recursive: true, force: true })
  }
  const { origin, token } = await (window?.connect ?? connect)().catch(async error => {
    await stop()
    throw error
  })
  return {
    origin,
    dataRoot: join(profile, 'data'),
    startAddress: `${origin}/?desktopToken=${token}`,
    request(path, init = {}) {
      const headers = new Headers(init.headers)
      headers.set('x-canvas-desktop-token', token)
      return fetch(origin + path, { ...init, headers })
    },
    holdServices() {
      services?.kill('SIGSTOP')
      return () => services?.kill('SIGCONT')
    },
    stop,
  }
}

async function ended(program: ChildProcess): Promise<void> {
  if (program.exitCode !== null || program.signalCode !== null) return
  const exit = new Promise(resolve => program.once('exit', resolve))
  program.kill('SIGKILL') // a gentler end would wait for what is ordered
  await exit
}
