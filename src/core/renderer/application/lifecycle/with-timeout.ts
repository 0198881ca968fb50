export class OperationTimeoutError extends Error {
  override readonly name = 'OperationTimeoutError';
  readonly label: string;
  readonly timeoutMs: number;

  constructor(label: string, timeoutMs: number) {
    super(`${label} took longer than ${timeoutMs} ms`);
    this.label = label;
    this.timeoutMs = timeoutMs;
  }
}

/** Waits for work at most so long. The work itself goes on and may still settle later. */
export async function withTimeout<T>(promise: Promise<T>, timeoutMs: number, label: string): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new OperationTimeoutError(label, timeoutMs)), timeoutMs);
  });
  try {
    return await Promise.race([promise, timeout]);
  } finally {
    clearTimeout(timer);
  }
}
