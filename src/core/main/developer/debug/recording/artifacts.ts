/*
 * Keeps a recording's steps in a temporary directory and turns them into a checked
 * `DebugRecording`. `prepare` must come first; then either a script written by `writePythonScript`
 * appends steps or `writeSteps` stores them, `read` passes each line through a `StepCollector`,
 * and `dispose` removes the directory. `directoryBytes` separately measures a directory tree and
 * throws once it exceeds its limits.
 */
import { randomUUID } from 'node:crypto';
import { lstat, mkdtemp, opendir, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DEBUG_RECORDING_LIMITS, MAX_DEBUG_PATH_CHARS, RECORDED_STEP_LIMITS } from '#contracts/shared/debug/limits.ts';
import {
  DEBUG_RECORDING_SCHEMA_VERSION,
  validateRecordedDebugStep,
  type DebugRecording,
  type DebugRecordingProvider,
  type RecordedDebugStep,
} from '#contracts/shared/debug/recording.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { readAuthorizedFileBounded } from '../../../filesystem/reads/authorized-read.ts';
import { parseProjectJson } from '../../run/targets/project-fs.ts';
import { MAX_RECORDED_STEPS_BYTES, RECORDING_DIRECTORY_LIMITS } from '../limits.ts';
import { integerIn, recordIn, recordsIn, textIn } from '../protocol/untrusted.ts';
import { temporaryPrefix } from '../../../filesystem/temporary-folders.ts';

export interface RecordedSteps {
  readonly steps: readonly RecordedDebugStep[];
  readonly truncated: boolean;
}

/** Steps within the limits of a recording, from whatever a recorder gives. */
export class StepCollector {
  readonly steps: RecordedDebugStep[] = [];
  /**
   * Grows with refused steps too, so once the byte limit is passed, later valid steps are refused
   * as well.
   */
  #bytes = 0;

  /** Takes a record with `stack` and `variables`; answers false when there is no room for it. */
  add(snapshot: unknown): boolean {
    const { frames, variables, nameChars, valueChars } = RECORDED_STEP_LIMITS;
    const stack = recordsIn(recordIn(snapshot).stack, frames).map((frame) => ({
      name: textIn(frame.name, nameChars),
      filePath: textIn(frame.filePath, MAX_DEBUG_PATH_CHARS),
      line: Math.max(0, integerIn(frame.line) ?? 0),
    }));
    // The index counts kept steps, so a dropped record leaves no gap. The step's own place is that
    // of its top frame.
    const step = {
      index: this.steps.length,
      filePath: stack[0]?.filePath,
      line: stack[0]?.line,
      stack,
      variables: recordsIn(recordIn(snapshot).variables, variables).map(({ name, value }) => ({
        name: textIn(name, nameChars),
        value: textIn(value, valueChars),
      })),
    };
    // An invalid record is dropped but still answers true, because `read` takes false to mean that
    // the recording was cut short.
    if (!validateRecordedDebugStep(step)) return true;
    this.#bytes += utf8Length(JSON.stringify(step));
    if (this.steps.length >= DEBUG_RECORDING_LIMITS.steps || this.#bytes > MAX_RECORDED_STEPS_BYTES) return false;
    this.steps.push(step);
    return true;
  }
}

/**
 * The private directory of one recording. Its steps are a file with a line of JSON for each, and a last line
 * `{"complete": true}` where the program was followed to its end: so a recorder may be cut off at any moment.
 */
export class DebugRecordingArtifacts {
  readonly root: string;
  #directory: string | undefined;

  constructor(root: string) {
    this.root = root;
  }

  async prepare(): Promise<void> {
    // The temporary folder may itself be reached through a symbolic link; `realpath` gives the
    // path without links.
    this.#directory = await realpath(await mkdtemp(join(tmpdir(), temporaryPrefix('debug-recording'))));
    await writeFile(this.stepsFile, '');
  }

  get directory(): string {
    if (this.#directory === undefined) throw new Error('The recording has no directory');
    return this.#directory;
  }

  get stepsFile(): string {
    return join(this.directory, 'steps.jsonl');
  }

  /** Writes a recorder's script, with `SETTINGS` defined for it, and answers its path. */
  async writePythonScript(source: string, settings: object): Promise<string> {
    // The recorder gets the same step and byte limits, so it can stop itself before the file grows
    // past them.
    const limits = { ...RECORDED_STEP_LIMITS, steps: DEBUG_RECORDING_LIMITS.steps, bytes: MAX_RECORDED_STEPS_BYTES };
    const json = JSON.stringify({ ...settings, limits, root: this.root, stepsFile: this.stepsFile });
    const script = join(this.directory, 'vorn_recorder.py');
    // Hex holds only digits and letters, so quotes, backslashes or line breaks in a path cannot
    // end the Python string early; `{` becomes `7b`. `SETTINGS` stands before the source because
    // the source reads it as it loads.
    await writeFile(
      script,
      `import json\nSETTINGS = json.loads(bytes.fromhex("${Buffer.from(json).toString('hex')}"))\n${source}`,
    );
    return script;
  }

  async writeSteps({ steps, truncated }: RecordedSteps): Promise<void> {
    // Two steps that are not truncated give three lines; two truncated ones give two, which `read`
    // then reports as truncated.
    const lines = [...steps, ...(truncated ? [] : [{ complete: true }])];
    await writeFile(this.stepsFile, lines.map((line) => `${JSON.stringify(line)}\n`).join(''));
  }

  async read(projectId: string, revision: string, provider: DebugRecordingProvider): Promise<DebugRecording> {
    const { bytes } = await readAuthorizedFileBounded(this.stepsFile, (path) => path, DEBUG_RECORDING_LIMITS.bytes);
    const lines = bytes.toString('utf8').trimEnd().split('\n').map(parseProjectJson);
    const collector = new StepCollector();
    // `every` ends at the first step without room. A file whose steps all fit is still truncated
    // when its last line is not the closing one, as after a recorder was cut off.
    const truncated = !lines.every((line) => collector.add(line)) || recordIn(lines.at(-1)).complete !== true;
    const { steps } = collector;
    if (steps.length === 0) throw new Error(t('debug.recordingEmpty'));
    return {
      schemaVersion: DEBUG_RECORDING_SCHEMA_VERSION,
      id: randomUUID(),
      projectId,
      revision,
      provider,
      truncated,
      steps,
    };
  }

  async dispose(): Promise<void> {
    if (this.#directory !== undefined) await rm(this.#directory, { recursive: true, force: true });
  }
}

/** The size of the regular files below a recording's directory. Anything else in it, or too much, is refused. */
export async function directoryBytes(root: string): Promise<number> {
  // Both totals cover the whole tree, not one directory, since every level of `walk` adds to them.
  let entries = 0;
  let bytes = 0;
  const walk = async (directory: string, depth: number): Promise<void> => {
    if (depth > RECORDING_DIRECTORY_LIMITS.depth) throw new Error('recording_directory_budget');
    for await (const entry of await opendir(directory)) {
      if (++entries > RECORDING_DIRECTORY_LIMITS.entries || entry.isSymbolicLink())
        throw new Error('recording_directory_budget');
      const path = join(directory, entry.name);
      // Looks at the entry again without following links, as it may have been replaced since the
      // directory was listed.
      const status = await lstat(path);
      if (status.isSymbolicLink()) throw new Error('recording_directory_changed');
      if (status.isDirectory()) await walk(path, depth + 1);
      else if (status.isFile()) bytes += status.size;
      else throw new Error('recording_file_kind');
      // Checked after each entry, so the walk ends as soon as the limit is passed.
      if (bytes > DEBUG_RECORDING_LIMITS.bytes) throw new Error('recording_byte_budget');
    }
  };
  await walk(root, 0);
  return bytes;
}
