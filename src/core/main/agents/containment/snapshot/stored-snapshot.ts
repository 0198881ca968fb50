import { readFile } from 'node:fs/promises';
import { isAdmittedSnapshotBackend } from './capture.ts';
import type { WorkspaceSnapshot } from './contract.ts';
import { generationLayout, isGenerationId, readGenerationReceipt } from './generations.ts';

/** What is stored of a snapshot. The rest is proven anew when it is read. */
export function storedSnapshotText({ manifest, baselineCommit, identities }: WorkspaceSnapshot): string {
  return JSON.stringify({ manifest, baselineCommit, identities });
}

/** Null for one that is gone, damaged, of another form or another holder's. */
export async function loadStoredSnapshot(
  generationsRoot: string,
  { generationId, holder }: { readonly generationId: string | null; readonly holder: string },
  file: string,
): Promise<WorkspaceSnapshot | null> {
  if (!isGenerationId(generationId)) return null;
  try {
    const receipt = await readGenerationReceipt(generationsRoot, generationId);
    if (receipt?.attemptId !== holder) return null;
    const stored = JSON.parse(await readFile(file, 'utf8')) as Omit<WorkspaceSnapshot, 'layout' | 'receipt'>;
    if (!isAdmittedSnapshotBackend(stored.manifest.backendCatalogue)) return null;
    return Object.freeze({ ...stored, layout: generationLayout(generationsRoot, generationId), receipt });
  } catch {
    return null;
  }
}
