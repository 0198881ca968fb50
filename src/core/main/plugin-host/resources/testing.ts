import { createHash } from 'node:crypto';
import { readdirSync } from 'node:fs';

export function digestOfBytes(bytes: string | Uint8Array): string {
  return `sha256:${createHash('sha256').update(bytes).digest('hex')}`;
}

/** The names of the files below a folder, at any depth. */
export function filesBelow(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ name }) => name);
}

/** The code with which work is refused, at once or later; null when it isn't. */
export function refusalOf(work: () => unknown): Promise<unknown> {
  return Promise.try(work).then(
    () => null,
    (error: { code?: unknown; message?: unknown }) => error.code ?? error.message,
  );
}
