export interface ForkOptions {
  /** What the system's list of processes calls it. */
  readonly serviceName: string;
  /** The only paths beside its script that it may read, and that it may write. */
  readonly readable?: readonly string[];
  readonly writable?: readonly string[];
  readonly maxHeapMiB?: number;
}

/**
 * One script in a process that has no environment and no standard streams, and may open no other file, no connection,
 * no child and no thread. It can still send signals. The script uses `process.on('message')` and `process.send`.
 */
export interface UtilityProcess {
  readonly pid: number | undefined;
  /** Copies the value at once. Throws when the process is gone. */
  postMessage(message: unknown): void;
  /** By force. */
  kill(): boolean;
  /** Bytes in a message may be a view into a larger buffer. */
  on(event: 'message', listener: (message: unknown) => void): unknown;
  /** Once, behind the last message; -1 for a process that was killed or never started. */
  on(event: 'exit', listener: (code: number) => void): unknown;
}
