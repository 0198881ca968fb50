/** How the runner of declared operations chooses a native profile, and has entities and keys judged. */
import { assertNativeProcessNetwork } from '#core/shared/plugin-api/native/target-admission.ts';
import type { NativeRunnerPorts } from '../../plugin-host/runtime/native/contract.ts';
import {
  composeConfigFilesOf,
  confirmNativeEntityBindings,
  renderNativeEntityBindings,
} from '../../plugin-host/runtime/native/entities/bindings.ts';
import type { PluginExecPorts } from '../../plugin-host/runtime/native/exec.ts';
import {
  NATIVE_EXEC_OPERATION_PREFIX,
  prepareNativeLaunch,
  requireNativeLaunch,
  signedNativeRowCoordinate,
} from '../../plugin-host/runtime/native/launch/plan.ts';
import { classifySshPrivateKey } from '../../plugin-host/runtime/native/launch/ssh-key.ts';
import { COMPOSE_LISTING_TIMEOUT_MS } from '../../plugin-host/runtime/native/limits.ts';

/**
 * Turns the classes of `classifySshPrivateKey` into the runner's verdicts. An encrypted key is
 * kept apart from an invalid one, since a person can still unlock it.
 */
const KEY_VERDICTS = { unencrypted: 'ok', encrypted: 'interaction-required', invalid: 'invalid' } as const;

export function nativeRunnerJudges(
  ports: Pick<PluginExecPorts, 'nativeProfile' | 'processNetwork' | 'runProcess' | 'environment'>,
): Required<
  Pick<NativeRunnerPorts, 'prepareLaunch' | 'admitNetwork' | 'renderEntities' | 'confirmEntities' | 'inspectSecretFile'>
> {
  function chooseProfile(pluginId: string, id: string, profile: string | undefined) {
    // The coordinate is worked out first, with a lookup bound to this plugin, and only then
    // resolved. `prepareLaunch` and `admitNetwork` both come through here, so they pick the row by
    // the same rule.
    const coordinate = signedNativeRowCoordinate({ id, profile }, (one) => ports.nativeProfile(pluginId, one));
    return {
      resolution: ports.nativeProfile(pluginId, coordinate),
      signed: coordinate.startsWith(NATIVE_EXEC_OPERATION_PREFIX),
    };
  }

  async function composeConfigFiles(context: string, project: string): Promise<string | null> {
    // An empty context adds no flag, which leaves the choice to docker. With the context `ci` the
    // call is `docker --context=ci compose ls --all --format json`; `--all` lists stopped projects
    // too.
    const args = [...(context === '' ? [] : [`--context=${context}`]), 'compose', 'ls', '--all', '--format', 'json'];
    const options = { env: ports.environment(undefined, {}), timeoutMs: COMPOSE_LISTING_TIMEOUT_MS };
    const { code, stdout } = await ports.runProcess('docker', args, options);
    // A listing that exits with another code gives null, and its output is not parsed. A rejection
    // of `runProcess` goes on to the caller.
    return code === 0 ? composeConfigFilesOf(stdout, project) : null;
  }

  return {
    prepareLaunch(pluginId, operationId, cwd, environment, literal, profile) {
      const { resolution, signed } = chooseProfile(pluginId, operationId, profile);
      // `requireNativeLaunch` is evaluated as an argument, so a profile that it refuses never gets
      // as far as the preparation.
      return prepareNativeLaunch(
        requireNativeLaunch(resolution, 'process.exec', cwd, signed),
        cwd,
        () => environment,
        literal,
      );
    },
    admitNetwork(pluginId, operationId, command, args, profile) {
      // `signed` plays no part here; the resolved profile is judged for the platform of this
      // process.
      const { resolution } = chooseProfile(pluginId, operationId, profile);
      assertNativeProcessNetwork(pluginId, resolution, command, args, process.platform, ports.processNetwork);
    },
    renderEntities: (slots, bindings) => renderNativeEntityBindings(slots, bindings, ports.environment(undefined, {})),
    confirmEntities: (slots, bindings) => confirmNativeEntityBindings(slots, bindings, { composeConfigFiles }),
    // The bytes are classified as an SSH private key; the format isn't consulted.
    inspectSecretFile: (_format, bytes) => KEY_VERDICTS[classifySshPrivateKey(bytes)],
  };
}
