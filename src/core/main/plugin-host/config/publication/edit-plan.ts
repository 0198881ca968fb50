/*
 * Turns the present text of a file and a prepared request into the plan of an edit, by handing
 * both to one of the parser's two planners. It writes nothing itself.
 */
import { isPluginConfigCstOperation } from '#contracts/plugin-api/configuration/formats.ts';
import { PLUGIN_CONFIG_ADAPTER_INPUT_ENDPOINT } from '#contracts/plugin-api/configuration/product-tasks.ts';
import type { ConfigEditPlan, ConfigParser, ConfigTargetLocation, PreparedConfigRequest } from '../catalog/contract.ts';

/** What becomes of a file's text. The place and the owner are the host's: the plugin has no say in them. */
export async function planConfigEdit(
  parser: ConfigParser,
  { adapterId, format, path }: Pick<ConfigTargetLocation, 'adapterId' | 'format' | 'path'>,
  owner: string,
  { operation, value, secret, gateway, adapterInput }: PreparedConfigRequest,
  text: string,
): Promise<ConfigEditPlan> {
  if (!isPluginConfigCstOperation(operation)) return { ok: false, state: 'unsupported' };
  // The gateway wins when both are given. An adapter input is only a token, and gets the fixed
  // endpoint to go with it.
  const input =
    gateway ??
    (adapterInput === undefined
      ? undefined
      : { endpoint: PLUGIN_CONFIG_ADAPTER_INPUT_ENDPOINT, readToken: adapterInput });
  // Both an adapter and an input are needed here. If either is missing, the request goes to the
  // general planner with its format, path and value.
  if (adapterId !== undefined && input) {
    const { endpoint, readToken: token } = input;
    return parser.planProduct({ text, adapterId, owner, operation, endpoint, token });
  }
  return parser.planCst({ text, format, path, owner, operation, value, secret: secret === true });
}
