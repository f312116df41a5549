import { FileDown, FileUp } from 'lucide-react'
import { useRef } from 'react'
import { exportSettings, importSettings } from '../../api/settings'
import { saveFile } from '../../host/save-file'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { type Actions, useActions } from '../../ui/use-actions'

interface Transfer {
  actions: Actions
  importFile: (file: File) => void
  exportFile: () => void
}

const largestFile = 2 * 1024 * 1024
const unexpected = '配置操作失败，请重试'

/** Reads and writes the file that carries the settings to another computer. */
export function useTransfer(request: typeof fetch, onImported: () => void): Transfer {
  const actions = useActions()
  return {
    actions,
    importFile: file =>
      actions.run(
        'import',
        async () => {
          const counts = await importSettings(request, await readFile(file))
          onImported()
          const { connections, models, services, needsApiKeys } = counts
          const missing =
            needsApiKeys > 0
              ? `还有 ${needsApiKeys} 个 API 没有 Key，请补填。`
              : '已有本机 Key 会保留。'
          return `已导入 ${connections} 个 API、${models} 个模型和 ${services} 类服务，API 密钥已合并。${missing}`
        },
        unexpected,
      ),
    exportFile: () =>
      actions.run(
        'export',
        async () => {
          const { file, leftOut } = await exportSettings(request)
          const blob = new Blob([JSON.stringify(file, null, 2)], { type: 'application/json' })
          if (!(await saveFile(blob, '澄岚云笺-API配置.json'))) return
          const missing =
            leftOut.length > 0 && `以下 API 没有有效地址，未导出：${leftOut.join('、')}。`
          return `已导出配置（包含 API 密钥），文件请妥善保管并只分享给可信对象。${missing || ''}`
        },
        unexpected,
      ),
  }
}

async function readFile(file: File): Promise<unknown> {
  if (file.size > largestFile) throw new Error('配置文件不能超过 2 MB')
  // Decoding drops a byte-order mark.
  const text = await file.text()
  try {
    return JSON.parse(text)
  } catch {
    throw new Error('文件格式有误，请选择导出的配置 JSON 文件')
  }
}

export function TransferButtons({ transfer }: { transfer: Transfer }) {
  const { busy } = transfer.actions
  const input = useRef<HTMLInputElement>(null)
  return (
    <>
      <input
        ref={input}
        type="file"
        hidden
        accept=".json,application/json"
        onChange={event => {
          const [file] = event.target.files ?? []
          // Otherwise the same file could not be chosen again.
          event.target.value = ''
          if (file) transfer.importFile(file)
        }}
      />
      <Button
        icon={FileDown}
        busy={busy.has('import')}
        disabled={busy.has('export')}
        title="合并导入 API 连接、服务配置和文件中的 Key，已有本机 Key 会保留"
        onClick={() => input.current?.click()}
      >
        导入配置
      </Button>
      <Button
        icon={FileUp}
        busy={busy.has('export')}
        disabled={busy.has('import')}
        title="导出 API 连接与服务配置，包含 API 密钥；请只分享给可信对象"
        onClick={transfer.exportFile}
      >
        导出配置
      </Button>
    </>
  )
}

export function TransferNote({ transfer: { actions } }: { transfer: Transfer }) {
  return (
    <div className="transfer-note">
      <ErrorLine>{actions.error}</ErrorLine>
      <p role="status">{actions.done}</p>
    </div>
  )
}
