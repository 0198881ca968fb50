/** How launch and run configurations reach the window's tasks, for their "preLaunchTask" and "postDebugTask". */
export interface TaskPort {
  /** Null when the task service is closed. Rejects with "task_unknown" or "task_dependency_cycle". */
  runTask(root: string, label: string, options: { readonly file?: string }): Promise<{ readonly id: string } | null>;
  /** True once the run is ready, false once it has ended without being so. It has no time-out. */
  waitForReady(runId: string): Promise<boolean>;
  stopTask(runId: string): Promise<void>;
  hasErrors(runId: string): boolean;
  /** Asks the person after a task that failed or reported errors. Only "run" lets the launch go on. */
  chooseAfterErrors(label: string): Promise<'run' | 'show-errors' | 'cancel'>;
}
