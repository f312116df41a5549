import type { SharedItem } from './items'

export type BatchAction = 'addTags' | 'removeTags' | 'delete' | 'restore'

export interface BatchResult {
  id: string
  ok: boolean
  code?: string
  reason?: string
}

export interface BatchOutcome {
  /** The text for the user. */
  message: string
  failures: { id: string; title: string; reason: string }[]
  /** What another try would not change. The others stay selected. */
  settled: ReadonlySet<string>
}

const lastingFailures = ['missing', 'forbidden', 'changed']

export function batchOutcome(
  action: BatchAction,
  items: readonly SharedItem[],
  results: readonly BatchResult[],
): BatchOutcome {
  const failed = results.filter(({ ok }) => !ok)
  const done = results.length - failed.length
  const messages = {
    delete: `已将 ${done} 项移入「最近删除」`,
    restore: `已恢复 ${done} 项`,
    addTags: `已处理 ${done} 项`,
    removeTags: `已处理 ${done} 项`,
  }
  const rest = failed.length > 0 ? `，${failed.length} 项未完成` : ''
  return {
    message: messages[action] + rest,
    failures: failed.map(({ id, reason = '操作失败，请重试' }) => ({
      id,
      title: items.find(item => item.id === id)?.title ?? '资源',
      reason,
    })),
    settled: new Set(
      results
        .filter(({ ok, code = '' }) => ok || lastingFailures.includes(code))
        .map(({ id }) => id),
    ),
  }
}
