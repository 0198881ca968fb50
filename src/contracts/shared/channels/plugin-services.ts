import {
  isPluginServiceControlRequest,
  type PluginServiceControlRequest,
} from '../../plugin-api/services/control-requests.ts';
import {
  isPluginServiceControlResponse,
  type PluginServiceControlResponse,
} from '../../plugin-api/services/control.ts';
import { event, oneWay } from './channel.ts';
import { having, parsedLater } from './checks.ts';

/** What the host needs of a window for a service call between plugins. */
export const pluginServiceControlChannels = {
  onPluginServiceControl: event<PluginServiceControlRequest>('plugins:service-control', {
    filter: (payload) => (isPluginServiceControlRequest(payload) ? payload : null),
  }),
  /** Every request but "release" is answered once. */
  pluginServiceControlAnswer: oneWay<(response: PluginServiceControlResponse) => void>(
    'plugins:service-control-answer',
    [having(parsedLater<PluginServiceControlResponse>(), isPluginServiceControlResponse, 'must answer a request')],
    { binding: 'window' },
  ),
};
