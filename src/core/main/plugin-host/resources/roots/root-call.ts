/*
 * Ties one plugin call to one root and turns locations into checked host paths. The constructor
 * looks the root up once and pins its path as `base`; later checks look it up again and fail when
 * the answer differs. `bind` also hands out its `authorize` function, so that a caller can repeat
 * the whole check after waiting. `bindEntry` does the same work for removals, without following a
 * link at the end.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginRootSpellings } from '#contracts/plugin-api/resources/root-facts.ts';
import type { FileAccessMode } from '../../../filesystem/access/access-contract.ts';
import type { FileAccess } from '../../../filesystem/access/file-access.ts';
import type { Authorize } from '../../../filesystem/reads/read-control.ts';
import { isInsideFsPath } from '../../../platform/paths/comparable-path.ts';
import { realPathOrParent } from '../../../platform/paths/real-path.ts';
import { assertPluginCallCurrent } from '../../runtime/broker/contract.ts';
import type { PluginFileActor } from '../contract.ts';
import { escapedRoot, unknownRoot, type PluginRootRegistry } from './registry.ts';

export interface BoundLocation {
  readonly path: string;
  readonly authorize: Authorize;
}

export interface BoundFacts {
  readonly spellings: PluginRootSpellings;
  /** Throws when one of the roots is gone, or is spelled differently by now. */
  assertUnchanged(): void;
}

interface RootCallPorts {
  readonly access: Pick<FileAccess, 'assert' | 'assertEntry'>;
  readonly roots: PluginRootRegistry;
}

/** One operation of a plugin on one root. As a control it fails once the call, or the root, is no longer current. */
export class RootCall {
  readonly signal: AbortSignal;
  readonly base: string;
  /** Whether the root's directory existed when the call began. */
  readonly present: boolean;
  readonly #ports: RootCallPorts;
  readonly #actor: PluginFileActor;
  readonly #root: PluginRef;

  constructor(ports: RootCallPorts, actor: PluginFileActor, root: PluginRef) {
    this.#ports = ports;
    this.#actor = actor;
    this.#root = root;
    // `#currentBase` reads the three private fields, so they must be set before this line.
    const base = this.#currentBase();
    if (base === null) throw unknownRoot();
    this.signal = actor.signal;
    this.base = base;
    this.present = existsSync(base);
  }

  assertCurrent(): void {
    // A root that was closed gives null and one that now leads elsewhere gives another path; both
    // differ from `base`.
    if (this.#currentBase() !== this.base) throw unknownRoot('this root is no longer open for this window');
  }

  /** The root itself, for reading. */
  authorizeBase(): string {
    return this.#authorizer('read')(this.base);
  }

  bind(location: string, mode: FileAccessMode): BoundLocation {
    const { ownerId, pluginId, installationId } = this.#actor;
    const authorize = this.#authorizer(mode);
    return {
      path: authorize(this.#ports.roots.resolve(ownerId, this.#root, location, { pluginId, installationId, mode })),
      authorize,
    };
  }

  /** The path of an entry that is to be removed: a link stands for itself. */
  bindEntry(location: string): string {
    const { ownerId, pluginId, installationId } = this.#actor;
    // Checked by hand because this path skips `#authorizer`, which would follow the final link and
    // refuse one that points outside the root.
    this.assertCurrent();
    const entry = this.#ports.roots.resolveEntry(ownerId, this.#root, location, {
      pluginId,
      installationId,
      mode: 'write',
    });
    return this.#ports.access.assertEntry(entry, 'write', pluginId);
  }

  bindFacts(facts: Readonly<Record<string, PluginRef>>): BoundFacts {
    const { ownerId, pluginId, installationId } = this.#actor;
    const spell = (root: PluginRef): string | null =>
      this.#ports.roots.spellingOf(ownerId, root, pluginId, installationId);
    const bound = Object.entries(facts).map(([name, root]) => {
      const spelling = spell(root);
      // One root without a spelling refuses the whole set.
      if (spelling === null) throw unknownRoot('the bound root is not open for this window');
      return { name, root, spelling };
    });
    return {
      spellings: new Map(bound.map(({ name, spelling }) => [name, spelling])),
      // Compares spellings only. Whether the call itself is still current is for the caller to
      // check.
      assertUnchanged() {
        if (bound.some(({ root, spelling }) => spell(root) !== spelling)) {
          throw unknownRoot('the bound root changed during text preparation');
        }
      },
    };
  }

  /** A path inside the root as the plugin names it. */
  locationOf(inside: string): string {
    // With base `/w`, `/w/a/b` becomes `a/b` and the base itself becomes the empty location. Where
    // the platform separates with backslashes, they turn into slashes.
    return path.relative(this.base, inside).replaceAll(path.sep, '/');
  }

  #authorizer(mode: FileAccessMode): Authorize {
    return (candidate) => {
      // Runs at every use, not just at binding, since a link may have been put in the path
      // meanwhile. Callers go on with the path that `assert` returns.
      this.assertCurrent();
      if (!isInsideFsPath(realPathOrParent(candidate), this.base)) throw escapedRoot();
      return this.#ports.access.assert(candidate, mode, this.#actor.pluginId);
    };
  }

  #currentBase(): string | null {
    const { ownerId, pluginId, installationId } = this.#actor;
    assertPluginCallCurrent(this.#actor);
    return this.#ports.roots.pathOf(ownerId, this.#root, pluginId, installationId);
  }
}
