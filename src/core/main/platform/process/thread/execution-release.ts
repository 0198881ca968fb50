/** A process was told to end and nothing confirmed that it did. */
export class ProcessExitUnconfirmedError extends Error {
  override readonly name = 'ProcessExitUnconfirmedError';
  /** Settles once the process is gone. */
  readonly retirement: Promise<unknown>;

  constructor(message: string, retirement: Promise<unknown>) {
    super(message);
    this.retirement = retirement;
  }
}

/**
 * Releases what an execution held. The failure of the execution itself, when there is one, stays the
 * one to report; what a process may still use is released only when that process is gone.
 */
export async function releaseProcessResources(
  primaryFailure: unknown,
  release: () => void | Promise<void>,
): Promise<void> {
  if (primaryFailure instanceof ProcessExitUnconfirmedError) {
    void releaseAfter(primaryFailure.retirement, release);
    return;
  }
  try {
    await release();
  } catch (error) {
    if (primaryFailure === undefined) throw error;
    console.error('[process] execution cleanup failed after primary refusal', error);
  }
}

async function releaseAfter(retirement: Promise<unknown>, release: () => void | Promise<void>): Promise<void> {
  try {
    await retirement.catch(() => undefined);
    await release();
  } catch (error) {
    console.error('[process] retained execution cleanup failed', error);
  }
}
