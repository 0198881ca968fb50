/** The sample with what it needs of the package in `../processes`, and a project for it. */
import { cpSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { commitAll, git, makeFolder } from '../../driver/fixture.ts';
import { bundleSamplePlugin, type BundledSample } from '../bundle.ts';
import { HANDSHAKE, PROCESSES_FILES, PROCESSES_MANIFEST } from '../processes/package.ts';

const { nativeOperations } = PROCESSES_MANIFEST;
const version = {
  id: 'version',
  tool: 'git',
  kind: 'pty',
  effect: 'read',
  cwd: 'none',
  argv: [{ literal: 'version' }],
};
const MANIFEST = {
  ...PROCESSES_MANIFEST,
  nativeOperations: { ...nativeOperations, operations: [...nativeOperations.operations, version] },
};

/** One red page with a word on it. A reader finds the objects also without their table. */
const PDF = `%PDF-1.4
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 120 80] /Contents 4 0 R /Resources <</Font <</F 5 0 R>>>>>> endobj
4 0 obj <</Length 62>> stream
1 0 0 rg 0 0 120 80 re f 0 g BT /F 12 Tf 20 20 Td (Tide) Tj ET
endstream endobj
5 0 obj <</Type /Font /Subtype /Type1 /BaseFont /Helvetica>> endobj
trailer <</Root 1 0 R>>
%%EOF`;

export async function bundleBridges(parent: string): Promise<BundledSample> {
  const sample = await bundleSamplePlugin('bridges', parent, MANIFEST as Partial<PluginManifest>);
  cpSync(makeFolder(PROCESSES_FILES), sample.folder, { recursive: true });
  return sample;
}

export const BRIDGED = { 'kept.txt': '', 'changed.txt': '' };

/** Makes a folder with the files `BRIDGED` a repository with changes, and with all that the sample reads. */
export function prepareBridged(folder: string): void {
  commitAll(folder);
  git(folder, 'remote', 'add', 'origin', 'https://example.test/notes.git');
  writeFileSync(join(folder, 'changed.txt'), 'changed');
  writeFileSync(join(folder, 'новый.txt'), '');
  writeFileSync(join(folder, '.git/handshake'), JSON.stringify(HANDSHAKE));
  writeFileSync(join(folder, '.git/page.pdf'), PDF);
}
