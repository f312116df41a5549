import type { EditTask } from '../../model/edits/tasks'
import type { Id } from '../../model/types'

export type JobAction = 'stop' | 'query' | 'again'

/**
 * The paid edits of pictures on one open canvas. An editor only describes what it wants as an `EditTask`; from then on
 * its result node shows how it goes, and the editor may close.
 */
export interface EditJobs {
  /**
   * Stores the task in a new node beside its source and orders it. Resolves as soon as it is stored; false when it
   * could not be, and then nothing was ordered. Rejects with a text for the user when there is no place for a result.
   */
  start(sourceNodeId: Id, task: EditTask): Promise<boolean>
  /** For a node that holds a task: stops waiting, asks for the result, or orders the same once more. */
  control(nodeId: Id, action: JobAction): Promise<void>
  /** Asks for everything that was under way when the canvas was left. */
  resume(): void
}
