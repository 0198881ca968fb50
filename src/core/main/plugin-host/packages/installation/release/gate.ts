/*
 * Decides whether the application may move to another version, given the installed plugins and the
 * old packages that open health windows retain. `admit` settles what the target offers, has the
 * rules judge it against those packages, asks the person if the rules want a decision, and stores
 * the outcome. After the move, `resume` reads that record and names the updates accepted for the
 * version now running. The record on disk is the only link between the two, so `admit` answers
 * true only once it is published.
 */
import { type KeyObject, verify } from 'node:crypto';
import path from 'node:path';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { PluginReleaseCompatibility } from '#core/shared/plugin-api/packages/release-compatibility.ts';
import { VersionedDocumentStore } from '../../../../filesystem/durable/versioned-document-store.ts';
import { fileError } from '../../../../filesystem/file-errors.ts';
import { readRegularFileBoundedSync } from '../../../../filesystem/reads/bounded-read.ts';
import type { ApplicationReleaseGate } from '../../../../updates/contract.ts';
import type { HealthWindow } from '../../updates/rules/health.ts';
import { MAX_APP_RELEASE_BYTES, PLUGIN_APP_RELEASE_FILENAME, PLUGIN_APP_RELEASE_SCHEMA_VERSION } from '../limits.ts';
import { readManifestAt } from '../sources/manifest.ts';
import {
  admitPluginApplicationRelease,
  compatibilityOf,
  parsePluginAppReleaseDescriptor,
  pluginApplicationReleaseRecord,
  pluginAppReleaseDescriptorFilename,
  type ReleasePluginSet,
  type ReleaseTarget,
  resumePluginApplicationRelease,
} from './rules.ts';

export interface ReleaseGatePorts {
  readonly userDataDir: string;
  readonly version: string;
  /**
   * What the running version offers. It also serves for the target when there are no keys.
   */
  readonly compatibility: PluginReleaseCompatibility;
  /** Of the release authority, by key id. With them, a target that none has signed is refused. */
  readonly keys?: ReadonlyMap<string, KeyObject> | undefined;
  installed(): readonly { readonly installationId: string; readonly manifest: PluginManifest }[];
  healthWindows(): readonly HealthWindow[];
}

export interface PluginApplicationReleaseGate extends ApplicationReleaseGate {
  /** The updates that a person accepted for the sake of the version that runs now. */
  resume(): readonly string[];
}

/** What the release authority signs. */
export function releaseTargetMessage(target: ReleaseTarget): Buffer {
  // Signer and verifier must build the same bytes. Any change to the prefix, the order of the two
  // values or what `compatibilityOf` yields makes existing signatures fail.
  return Buffer.from(`vorn-plugin-release-v1\0${JSON.stringify([target.version, compatibilityOf(target)])}`);
}

/** A version's descriptor is looked for in "updates" of the user-data directory, where its installer lies. */
export function createPluginApplicationReleaseGate(ports: ReleaseGatePorts): PluginApplicationReleaseGate {
  // Parsing checks only that the text is JSON. The value stays unknown until
  // `resumePluginApplicationRelease` has looked at it.
  const store = new VersionedDocumentStore<unknown>({
    file: path.join(ports.userDataDir, PLUGIN_APP_RELEASE_FILENAME),
    maxBytes: MAX_APP_RELEASE_BYTES,
    setsDamagedAside: true,
    schema: { version: PLUGIN_APP_RELEASE_SCHEMA_VERSION, parse: (text) => JSON.parse(text) },
  });

  function judge(target: ReleaseTarget, windows: readonly HealthWindow[], decision: string | null) {
    // A revoked window counts against all of its members, not just one of them.
    const revoked = windows
      .filter(({ code }) => code === 'rollback_code_revoked')
      .flatMap(({ members }) => members.map(({ installationId }) => installationId));
    return admitPluginApplicationRelease({ target, sets: setsOf(ports, windows), revoked, attended: true, decision });
  }

  return {
    async admit(version, confirm) {
      // Without a key no release says more than its number, so it is taken to run what this one runs. A package that
      // doesn't name the new version in its range is asked about all the same.
      const target = verifiedTarget(ports, version) ?? { version, ...(!ports.keys && ports.compatibility) };
      // Taken once, so both judgements and the choice of accepted windows rest on the same list.
      // The installed packages are asked for again at each judgement.
      const windows = ports.healthWindows();
      let admission = judge(target, windows, null);
      if (!admission.ok && admission.code === 'app_release_decision_required') {
        // The answer is judged like any other input and doesn't admit by itself: the second
        // judgement can still refuse.
        admission = judge(target, windows, await confirm(version));
      }
      const blocking = 'blocking' in admission ? admission.blocking : [];
      if (!admission.ok) {
        // Two ways to say no: an unverified target throws and names the plugins concerned, while
        // any other refusal, such as a declined decision, answers false.
        if (admission.code !== 'app_release_target_unverified') return false;
        const plugins = blocking.map(({ pluginId }) => pluginId).join(', ');
        throw fileError(admission.code, t('pluginErrors.appReleaseUnverified', { plugins }));
      }
      const blocked = new Set(blocking.map(({ installationId }) => installationId));
      // An admission can still carry blocking plugins, those that were agreed to. With windows A
      // (x, y) and B (z) and y blocking, only A is accepted, as a whole.
      const accepted = windows.filter(({ members }) => members.some((member) => blocked.has(member.installationId)));
      const made = pluginApplicationReleaseRecord({
        fromVersion: ports.version,
        targetVersion: version,
        targetCompatibility: compatibilityOf(target),
        decision: admission.decision,
        accepted: accepted.map(({ opId }) => opId),
        at: Date.now(),
      });
      // A record that could not be made takes the same way out as one that could not be published.
      const result = made.ok ? await store.publish(`${JSON.stringify(made.record, null, 2)}\n`) : made;
      if (!result.ok) throw fileError(result.code, `${result.code}: ${PLUGIN_APP_RELEASE_FILENAME}`);
      return true;
    },
    resume: () => resumePluginApplicationRelease(store.read().value, ports.version, ports.compatibility).accepted,
  };
}

function setsOf(ports: ReleaseGatePorts, windows: readonly HealthWindow[]): ReleasePluginSet[] {
  const { wireCodec, catalogues } = ports.compatibility;
  const setOf = (installationId: string, pluginId: string, manifest: PluginManifest | null): ReleasePluginSet => {
    // An unreadable manifest gives a set without engines or api. It is still judged, not left out.
    return { installationId, pluginId, engines: manifest?.engines, api: manifest?.api, wireCodec, catalogues };
  };
  // A retained package may yet be put back, so it is judged as a set of its own beside the
  // installed one.
  const retainedSets = windows.flatMap(({ members, retained }) =>
    retained.map(({ pluginId, path: folder }) => {
      // `retained` knows only the plugin id. With a member `{ installationId: 'i1', pluginId:
      // 'notes' }`, `notes` becomes `i1`; without one it stays `notes`.
      const installationId = members.find((member) => member.pluginId === pluginId)?.installationId ?? pluginId;
      return {
        ...setOf(installationId, pluginId, readManifestAt(folder, pluginId)),
        role: 'rollback',
        healthOpen: true,
      };
    }),
  );
  const installed = ports
    .installed()
    .map(({ installationId, manifest }) => setOf(installationId, manifest.id, manifest));
  return [...installed, ...retainedSets];
}

/**
 * Null covers every way to fall short: no keys, no usable name, an unreadable or oversized file,
 * an unknown key, another version or a wrong signature.
 */
function verifiedTarget({ userDataDir, keys }: ReleaseGatePorts, version: string): ReleaseTarget | null {
  const name = pluginAppReleaseDescriptorFilename(version);
  if (name === null || !keys) return null;
  let raw: string;
  try {
    raw = readRegularFileBoundedSync(path.join(userDataDir, 'updates', name), MAX_APP_RELEASE_BYTES).toString();
  } catch {
    return null;
  }
  const descriptor = parsePluginAppReleaseDescriptor(raw);
  const key = descriptor && keys.get(descriptor.keyId);
  // A descriptor rightly signed for another release must not vouch for this one, even under this
  // file name.
  if (!key || descriptor.target.version !== version) return null;
  const { target, signature } = descriptor;
  // With null, Node takes the digest from the key's type. The message is rebuilt from the parsed
  // target, so the file's own layout doesn't matter.
  return verify(null, releaseTargetMessage(target), key, Buffer.from(signature, 'base64')) ? target : null;
}
