/** Real repositories for the tests of what agents do with copies of them. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { snapshotCaptureFor } from './capture.ts';
import type { CaptureOptions, SnapshotAdmission, WorkspaceSnapshot } from './contract.ts';
import { OPEN_POLICY } from './open-policy.ts';
import { createSnapshotGit, type SnapshotGit } from '../../../platform/process/tools/snapshot-git.ts';
import { program } from '#test/program.ts';

export { OPEN_POLICY };

/**
 * Throws when Git fails. The author is given with each call, so a commit works without any
 * settings of the user, and with maintenance off Git starts no such work of its own in the folder.
 */
export function runGit(cwd: string, ...args: readonly string[]): string {
  const settings = ['user.name=Ann', 'user.email=ann@example.org', 'maintenance.auto=false'];
  return execFileSync(program('git'), [...settings.flatMap((each) => ['-c', each]), ...args], {
    cwd,
    encoding: 'utf8',
    stdio: 'pipe',
  }).trim();
}

/**
 * Keeps the project, the generations and a home for Git side by side in one folder. The tests
 * prepare with `runGit`, while the code under test gets `git`.
 */
export class TestOrigin {
  readonly folder: string;
  readonly root: string;
  readonly storeRoot: string;
  readonly git: SnapshotGit;

  /** A repository with these files in its one commit. */
  constructor(files: Readonly<Record<string, string | Uint8Array>>, folder = temporaryFolder()) {
    this.folder = folder;
    this.root = path.join(folder, 'project');
    this.storeRoot = path.join(folder, 'generations');
    const home = path.join(folder, 'git-home');
    mkdirSync(home, { recursive: true });
    // Fails if the project exists already, so each origin needs a folder of its own.
    mkdirSync(this.root);
    this.git = createSnapshotGit({ executable: '/usr/bin/git', home });
    runGit(this.root, 'init', '--quiet');
    for (const [name, content] of Object.entries(files)) this.write(name, content);
    this.commit();
  }

  /**
   * Makes missing folders and replaces an existing file. It stays uncommitted until `commit` is
   * called.
   */
  write(name: string, content: string | Uint8Array): void {
    const file = path.join(this.root, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, content);
  }

  commit(): void {
    runGit(this.root, 'add', '--all');
    // An origin without files, or without changes since, gets its commit too.
    runGit(this.root, 'commit', '--quiet', '--allow-empty', '--message', 'Work');
  }

  capture(more: Partial<CaptureOptions> = {}): CaptureOptions {
    // Read at each call, so it follows later commits. What is passed in `more` wins over these
    // values.
    const baseCommit = runGit(this.root, 'rev-parse', 'HEAD');
    return { originRoot: this.root, baseCommit, readScope: ['**'], changePolicy: OPEN_POLICY, git: this.git, ...more };
  }

  async snapshot(more: Partial<SnapshotAdmission> = {}): Promise<WorkspaceSnapshot> {
    const { storeRoot } = this;
    return await snapshotCaptureFor({
      ...this.capture(),
      storeRoot,
      attemptId: 'lease',
      // A fixed time, so it doesn't differ from run to run.
      now: () => '2026-01-01T00:00:00Z',
      ...more,
    });
  }
}
