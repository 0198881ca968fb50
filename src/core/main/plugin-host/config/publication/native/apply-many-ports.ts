/*
 * Joins the preparation of a change to the publisher that carries it out on disk. Staging comes
 * first and proves that the target's volume can be used; publish, rollback, cleanup and tidy then
 * work on the recovery record that the stage carries. A stage without such a record can't be
 * published or rolled back here.
 */
import { codedError } from '../../../services/contract.ts';
import { type ConfigApplyManyPorts, type ConfigPreparationPorts, configTargetRefusal } from '../contract.ts';
import type { PluginConfigFilePublisher } from './publisher.ts';

type Publisher = Pick<PluginConfigFilePublisher, 'publish' | 'rollback' | 'probe' | 'cleanup' | 'tidy'>;

/** Without `onDispatchedEffect` nothing is published: an update must know what its plugin has done outside. */
export function createNativePluginConfigApplyManyPorts(
  preparation: ConfigPreparationPorts,
  publisher: Publisher,
  onDispatchedEffect?: (pluginId: string) => void,
): ConfigApplyManyPorts {
  // Spread first, so that stage and cleanup below replace those of the preparation and call them
  // from within.
  return {
    ...preparation,
    async stage(question) {
      const answer = await preparation.stage(question);
      if (!answer.ok || !answer.stage.recovery) return answer;
      const { recovery } = answer.stage;
      if (await publisher.probe(recovery.targetPath, question.noteStaged)) return answer;
      // A refused stage leaves no later step to clear up, so its staged file goes now.
      await preparation.cleanup?.(answer.stage);
      await publisher.cleanup(recovery);
      return configTargetRefusal('config_target_unavailable');
    },
    publish: async ({ recovery }, intent, context) =>
      recovery
        ? publisher.publish(recovery, intent, () => {
            // The publisher calls this before it starts the helper, so the throw leaves the target
            // as it was.
            if (!onDispatchedEffect) throw codedError('update_health_unavailable');
            onDispatchedEffect(context.pluginId);
          })
        : { ok: false, certainty: 'not-applied', code: 'unsupported' },
    rollback: async ({ recovery }, effect) => (recovery ? publisher.rollback(recovery, effect) : 'recovery-required'),
    async cleanup(stage) {
      await preparation.cleanup?.(stage);
      if (stage.recovery) await publisher.cleanup(stage.recovery);
    },
    tidy: async ({ recovery }) => {
      if (recovery) await publisher.tidy(recovery);
    },
  };
}
