import { Prec, type Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { PLUGIN_WORKER_EDITOR_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import type { WorkerLink } from '../workers/worker-link.ts';

const { pasteFiles, pasteBytes } = PLUGIN_WORKER_EDITOR_LIMITS;
const MAX_NAME_LENGTH = 255;

/** Seals the files as resources that end with the document, and answers a ref for each. */
export type MintPaste = (files: readonly File[], path: string) => Promise<readonly PluginRef[]>;

/** Takes the pastes that hold a file of one of these types. One that ends in "*" claims all that begin like it. */
export function pasteExtension(types: readonly string[], take: (files: readonly File[]) => void): Extension {
  const claims = (type: string): boolean =>
    types.some((claim) => (claim.endsWith('*') ? type.startsWith(claim.slice(0, -1)) : type === claim));
  return Prec.high(
    EditorView.domEventHandlers({
      paste({ clipboardData }) {
        const files = Array.from(clipboardData?.items ?? [])
          .flatMap((item) => (item.kind === 'file' && claims(item.type.toLowerCase()) && item.getAsFile()) || [])
          .slice(0, pasteFiles);
        if (files.length > 0) take(files);
        return files.length > 0;
      },
    }),
  );
}

export async function postPaste(
  path: string,
  files: readonly File[],
  mintPaste: MintPaste,
  post: WorkerLink['post'],
): Promise<void> {
  const kept = files.filter(({ size }) => size > 0 && 4 * Math.ceil(size / 3) <= pasteBytes);
  if (kept.length === 0) return;
  const refs = await mintPaste(kept, path);
  post({
    type: 'editor-paste',
    path,
    files: kept.map(({ name, type, size }, index) => ({
      displayName:
        name
          .replaceAll(/[\p{Cc}\p{Cf}/\\]/gu, '')
          .slice(0, MAX_NAME_LENGTH)
          .toWellFormed() || 'pasted',
      mime: type.toLowerCase(),
      bytes: size,
      ref: { ...refs[index] },
      refKind: 'ResourceRef',
    })),
  });
}
