/*
 * Writes a project of 4,000 small files, commits it with git, and times how long a snapshot of it
 * takes to open. The first comparison sets that time against a plain copy that is committed anew;
 * the second reads one small file again and again while a snapshot is being opened and takes the
 * 99th percentile of the reads. All rounds share the project and one store folder, and each round
 * removes the store when it is done, so the next one fills it from nothing.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { AgentWorkspaceSharedCapacity } from '#core/main/agents/containment/capacity/shared-capacity.ts';
import { snapshotCaptureFor } from '#core/main/agents/containment/snapshot/capture.ts';
import { createSnapshotGit } from '#core/main/platform/process/tools/snapshot-git.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { type Bench, percentile } from '../support/harness.ts';

const FILES = 4000;
/**
 * With 4,000 files this makes 22,000,000 bytes, the 22 MB in the name of the first comparison.
 */
const FILE_BYTES = 5500;

/** The private copy of a project in which an agent works. */
const bench: Bench = async (compare) => {
  const folder = makeFolder();
  const root = join(folder, 'project');
  for (let index = 0; index < FILES; index += 1) {
    // As 100 and 7 have no common factor, the files spread over 700 directories: file 107 goes to
    // part7/piece2. File 0 lands in part0/piece0, where the second comparison looks for it.
    const directory = join(root, `part${index % 100}`, `piece${index % 7}`);
    mkdirSync(directory, { recursive: true });
    // The line is repeated until the buffer is full and may be cut off at the end. It holds the
    // index, so no two files have the same content.
    writeFileSync(
      join(directory, `file${index}.ts`),
      Buffer.alloc(FILE_BYTES, `export const value${index} = ${index};\n`),
    );
  }
  // Name and address are given with each call, so a commit works on a machine where git has no
  // user set.
  const git = (cwd: string, ...args: readonly string[]): string =>
    execFileSync('git', ['-c', 'user.name=Ann', '-c', 'user.email=ann@example.org', ...args], {
      cwd,
      encoding: 'utf8',
    });
  const commitAll = (cwd: string): void => {
    git(cwd, 'init', '--quiet');
    git(cwd, 'add', '--all');
    git(cwd, 'commit', '--quiet', '--message', 'All');
  };
  commitAll(root);
  const store = join(folder, 'agent-workspaces');
  mkdirSync(join(folder, 'git-home'));
  const capture = {
    originRoot: root,
    baseCommit: git(root, 'rev-parse', 'HEAD').trim(),
    readScope: ['**'],
    changePolicy: null,
    git: createSnapshotGit({ executable: '/usr/bin/git', home: join(folder, 'git-home') }),
  };
  const open = async (): Promise<void> => {
    const capacity = new AgentWorkspaceSharedCapacity([{ root: store, records: 'leases' }]);
    const reserved = await capacity.reserveSnapshot('origin', capture);
    // A refusal comes back as a value with a detail, not as an exception, and must stop the round
    // here.
    if (!('release' in reserved)) throw new Error(reserved.detail);
    const storeRoot = join(store, 'generations');
    await snapshotCaptureFor({ ...capture, storeRoot, attemptId: 'lease', now: () => new Date().toISOString() });
    // The reservation is held until the capture has ended, so it covers the whole copy.
    reserved.release();
  };
  const measured = async (work: () => Promise<void>): Promise<number> => {
    const start = performance.now();
    await work();
    // Taken before the store is removed, so that cleaning up is not counted.
    const time = performance.now() - start;
    await rm(store, { recursive: true, force: true });
    return time;
  };
  try {
    await compare({
      name: 'open a private copy of 4,000 files and 22 MB',
      run: () => measured(open),
      peer: {
        name: 'cp, git init, add and commit',
        async run() {
          const copy = join(folder, 'copy');
          const start = performance.now();
          execFileSync('cp', ['-r', root, copy]);
          // The copy brings the project's own repository along. With it still there the commit
          // would find nothing changed, and git would end with an error.
          await rm(join(copy, '.git'), { recursive: true });
          commitAll(copy);
          const time = performance.now() - start;
          await rm(copy, { recursive: true });
          return time;
        },
      },
      atMost: { ratio: 4 },
    });
    await compare({
      name: 'read a small file meanwhile, 99 of 100',
      async run() {
        const times: number[] = [];
        let isOver = false;
        // The flag is set on failure too, so the reading loop cannot go on for ever.
        const opened = open().finally(() => (isOver = true));
        while (!isOver) {
          const start = performance.now();
          await readFile(join(root, 'part0/piece0/file0.ts'));
          times.push(performance.now() - start);
          await delay(2);
        }
        await opened;
        await rm(store, { recursive: true, force: true });
        return percentile(times, 0.99);
      },
      atMost: { value: 50 },
    });
  } finally {
    await rm(folder, { recursive: true });
  }
};
export default bench;
