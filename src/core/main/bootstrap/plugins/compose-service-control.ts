/*
 * Carries service control requests from the host to a page, and the page's answers back to the
 * composition that sent them.
 */
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { pluginServiceControlChannels } from '#contracts/shared/channels/plugin-services.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import {
  createPluginServiceControlComposition,
  type PluginServiceControlComposition,
} from '../../plugin-host/services/control/composition.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginHostServices } from './feature.ts';

export interface ServiceControlFeature extends HostFeature {
  readonly controls: PluginServiceControlComposition;
}

export function composeServiceControl({ channels }: PluginHostServices): ServiceControlFeature {
  const controls = createPluginServiceControlComposition({
    clock: systemClock,
    send: (page, request) => sendEvent(page, pluginServiceControlChannels.onPluginServiceControl, request),
  });
  // The page is taken from the call and not from the response, so the composition learns from the
  // host which page answered.
  channels.on(pluginServiceControlChannels.pluginServiceControlAnswer, ({ page }, response) =>
    controls.answer(page, response),
  );
  return { controls };
}
