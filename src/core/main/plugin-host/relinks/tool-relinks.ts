/*
 * Pins a program that the person picked to a plugin's tool, and later answers that program's path
 * for launching. Pinning examines the file, hashes it, probes its version and examines it again
 * before the pin goes into the journal. Launching reads the pin back and compares the file on disk
 * with it, first by stamp and, if that differs, by digest. Pins are filed by installation and
 * binding, and each operation reads the stored document anew. Failures of the file or the store
 * are raised as `ToolRelinkError`, whose code tells the cases apart.
 */
import { createHash } from 'node:crypto';
import { createReadStream, type Stats } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import type { PluginNativeTool } from '#contracts/plugin-api/native/operations/vocabulary.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { ToolRelinkCode, ToolRelinkStatus } from '#contracts/shared/channels/plugins/relinks.ts';
import { EXTERNAL_TOOL_MAX_BYTES, TOOL_RELINKS_PER_INSTALLATION } from './limits.ts';
import {
  createToolPinJournal,
  type FileStamp,
  STAMP_MEMBERS,
  type ToolPin,
  type ToolPins,
  type ToolRelinksDocument,
} from './pins.ts';

/** Bounded, so that nothing but a version gets from the program's output to the plugin. */
const VERSION = /(\d{1,9}(?:\.\d{1,9}){1,3})/;

export class ToolRelinkError extends Error {
  readonly code: ToolRelinkCode;

  /**
   * Where the code says enough, it serves as the message too.
   */
  constructor(code: ToolRelinkCode, message: string = code, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

export interface PluginToolRelinksPorts {
  readonly file: string;
  manifestFor(pluginId: string): Pick<PluginManifest, 'nativeOperations'> | null;
  /** Runs the program, and answers what it printed. */
  probe(file: string, versionArgs: readonly string[]): Promise<string>;
  now?(): string;
}

/** The programs that the person picked for plugins' tools. It keeps nothing in memory. */
export class PluginToolRelinks {
  readonly #ports: PluginToolRelinksPorts;
  readonly #journal: ReturnType<typeof createToolPinJournal>;

  constructor(ports: PluginToolRelinksPorts) {
    this.#ports = ports;
    this.#journal = createToolPinJournal(ports.file);
  }

  /**
   * An unknown plugin, an unknown tool and a tool without a relink all end in the same error.
   * Callers get the binding from here and don't take it from outside.
   */
  relinkable(pluginId: string, toolId: string): NonNullable<PluginNativeTool['relink']> {
    const relink = this.#ports.manifestFor(pluginId)?.nativeOperations?.tools.find(({ id }) => id === toolId)?.relink;
    if (!relink) throw new ToolRelinkError('tool_relink_undeclared', 'the tool declares no relink');
    return relink;
  }

  /**
   * Wraps whatever the read throws, and keeps it as the cause.
   */
  load(): ToolRelinksDocument {
    try {
      return this.#journal.read();
    } catch (cause) {
      throw new ToolRelinkError('tool_unreadable', 'stored tool bindings are unreadable', { cause });
    }
  }

  /** `assertMayRun` is asked at the last moment before the program runs with the plugin's arguments. */
  async relink(
    pluginId: string,
    installationId: string,
    toolId: string,
    picked: string,
    assertMayRun: () => void,
  ): Promise<ToolPin> {
    // Comes first, so a tool that declares no relink is refused before the picked file is touched.
    const { binding, versionArgs } = this.relinkable(pluginId, toolId);
    const found = await examine(picked);
    if (!found) throw new ToolRelinkError('tool_not_installed', 'the picked file does not exist');
    // From here on the resolved path is used, so changing a picked link later doesn't redirect the
    // pin.
    const { realPath, status } = found;
    if (!status.isFile()) throw new ToolRelinkError('tool_unreadable', 'the picked entry is not a file');
    // Checked before hashing, which reads the whole file.
    if (status.size > EXTERNAL_TOOL_MAX_BYTES) throw new ToolRelinkError('tool_too_large');
    // One execute bit is enough: `0o755 & 0o111` is `0o111` and passes, while `0o644 & 0o111` is 0
    // and is refused. Windows is left out, since its modes don't carry these bits.
    if (process.platform !== 'win32' && (status.mode & 0o111) === 0) throw new ToolRelinkError('tool_not_executable');
    const digest = await digestOf(realPath);
    if (digest === null) throw new ToolRelinkError('tool_unreadable', 'the picked file could not be read');
    // Placed after the slow hashing, with no wait between it and the start of the probe, so the
    // permission can't go stale in between. What it throws reaches the caller unchanged.
    assertMayRun();
    // A failed probe counts as empty output, so it ends in the same error as output without a
    // version. `git version 2.47.1` gives `2.47.1`; a bare `3` doesn't match, as at least one dot
    // is needed.
    const version = VERSION.exec(await this.#ports.probe(realPath, versionArgs).catch(() => ''))?.[1];
    if (version === undefined) throw new ToolRelinkError('tool_version_unrecognised', 'the file reported no version');
    // Compares with the stamp taken before hashing, so a change during the hashing or the probe is
    // noticed and the digest isn't stored for other bytes.
    const after = await examine(realPath);
    if (!after || !isSameStamp(status, after.status)) throw new ToolRelinkError('tool_binding_changed');

    const { dev, ino, size, mtimeMs } = status;
    const boundAt = this.#ports.now?.() ?? new Date().toISOString();
    const pin: ToolPin = { binding, realPath, digest, version, stamp: { dev, ino, size, mtimeMs }, boundAt };
    this.#changePins(installationId, (pins) => {
      const next = { ...pins, [binding]: pin };
      // Counted after the new pin is merged in: with 64 pins, replacing one leaves 64, while a new
      // binding makes 65 and throws before a new document is returned.
      if (Object.keys(next).length > TOOL_RELINKS_PER_INSTALLATION) throw new ToolRelinkError('tool_relink_limit');
      return next;
    });
    return pin;
  }

  /** False when there was no pin. */
  unlink(pluginId: string, installationId: string, toolId: string): boolean {
    const { binding } = this.relinkable(pluginId, toolId);
    let wasPinned = false;
    this.#changePins(installationId, (pins) => {
      wasPinned = Object.hasOwn(pins, binding);
      // Returning the same object when there is no such pin tells `#changePins` that nothing
      // changed.
      return wasPinned ? Object.fromEntries(Object.entries(pins).filter(([name]) => name !== binding)) : pins;
    });
    return wasPinned;
  }

  /**
   * Reports what is stored without looking at the program, so a pin can show as bound although
   * `command` would reject it.
   */
  status(pluginId: string, installationId: string, toolId: string): ToolRelinkStatus {
    const pin = this.#pinOf(installationId, this.relinkable(pluginId, toolId).binding);
    return { bound: pin !== undefined, version: pin?.version ?? null };
  }

  /** The file to launch, or null for the tool's declared command. Rejects when it is no longer what was picked. */
  async command(
    _pluginId: string,
    installationId: string,
    tool: Pick<PluginNativeTool, 'relink'>,
  ): Promise<string | null> {
    // Takes the binding from the tool it is given and doesn't consult the manifest. A tool without
    // a relink has no pin, and its declared command is used.
    const pin = tool.relink && this.#pinOf(installationId, tool.relink.binding);
    if (!pin) return null;
    const found = await examine(pin.realPath);
    // Catches a file that is gone, where `found` is null, and a path that now resolves elsewhere
    // through a link.
    if (found?.realPath !== pin.realPath)
      throw new ToolRelinkError('tool_binding_changed', 'the pinned file is gone or moved');
    // An equal stamp spares the hashing. Otherwise a regular file passes if its digest still
    // matches; the stored stamp isn't renewed, so a file that was merely touched is hashed at each
    // launch.
    const { status } = found;
    // Reading a pipe that has taken the file's place would never end.
    if (isSameStamp(pin.stamp, status) || (status.isFile() && (await digestOf(pin.realPath)) === pin.digest))
      return pin.realPath;
    throw new ToolRelinkError('tool_binding_changed', 'the pinned file changed');
  }

  /**
   * An installation without pins is read as an empty table, so a missing installation and a
   * missing binding both give undefined.
   */
  #pinOf(installationId: string, binding: string): ToolPin | undefined {
    return ownRow(ownRow(this.load().installations, installationId) ?? {}, binding);
  }

  /**
   * Runs `change` on the pins of one installation and leaves the others as they are. `change` must
   * return a new object for a change and the given one for none, because identity decides whether
   * the document is rebuilt.
   */
  #changePins(installationId: string, change: (pins: ToolPins) => ToolPins): void {
    try {
      this.#journal.change((document) => {
        const pins = ownRow(document.installations, installationId) ?? {};
        const next = change(pins);
        return next === pins
          ? document
          : { ...document, installations: { ...document.installations, [installationId]: next } };
      });
    } catch (cause) {
      // Errors raised by `change` itself, such as the limit, keep their own code.
      if (cause instanceof ToolRelinkError) throw cause;
      // It says so when the fault is in what is stored.
      this.load();
      // Reached only if the store could be read just now, so the fault lies in publishing the
      // change.
      throw new ToolRelinkError('tool_unreadable', 'stored tool bindings cannot be published', { cause });
    }
  }
}

/**
 * Resolves links before taking the status, so both describe the same target. Any failure gives
 * null, be it a missing file or a folder that may not be entered.
 */
async function examine(file: string): Promise<{ realPath: string; status: Stats } | null> {
  try {
    const realPath = await realpath(file);
    return { realPath, status: await stat(realPath) };
  } catch {
    return null;
  }
}

/**
 * Compares only the members listed in `STAMP_MEMBERS`, so a full `Stats` can be passed as one
 * side.
 */
function isSameStamp(one: FileStamp, other: FileStamp): boolean {
  return STAMP_MEMBERS.every((member) => one[member] === other[member]);
}

/** Null when the file can't be read. */
async function digestOf(file: string): Promise<string | null> {
  const hash = createHash('sha256');
  try {
    // Hashes piece by piece, so a large program isn't held in memory. An error while reading gives
    // null, not the digest of a part.
    for await (const piece of createReadStream(file)) hash.update(piece as Buffer);
    return `sha256:${hash.digest('hex')}`;
  } catch {
    return null;
  }
}
