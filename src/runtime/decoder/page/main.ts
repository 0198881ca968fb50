/** The bridge script of the decoder's hidden page: it answers the tasks that arrive on the host's one port. */
import { PLUGIN_DECODER_PORT_CHANNEL } from '#contracts/plugin-api/decoder/limits.ts';
import { BRIDGE_SIDE_GLOBAL, type IsolatedBridgeSide } from '#contracts/shared/shell/index.ts';
import { closeDecoderRegistration, handleDecoderTask, registerDecoderProvider } from '../tasks.ts';
import { IMAGE_PROVIDER, SVG_PROVIDER } from './images/provider.ts';
import { PDF_PROVIDER } from './pdf/provider.ts';

for (const provider of [IMAGE_PROVIDER, SVG_PROVIDER, PDF_PROVIDER]) registerDecoderProvider(provider);
closeDecoderRegistration();

const side = Reflect.get(globalThis, BRIDGE_SIDE_GLOBAL) as IsolatedBridgeSide<MessagePort>;
let isServing = false;

side.onPorts(PLUGIN_DECODER_PORT_CHANNEL, (_value, [port]) => {
  if (isServing || !port) return;
  isServing = true;
  port.onmessage = ({ data }) => void handleDecoderTask(data).then((reply) => port.postMessage(reply));
});
