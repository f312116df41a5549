// Runs a TypeScript file that uses the page's own modules: node test/run.mjs ./test/FILE.ts
import { loadConfigFromFile, runnerImport } from 'vite'

const { config } = await loadConfigFromFile({ command: 'serve', mode: 'test' })
await runnerImport(process.argv[2], { resolve: config.resolve })
