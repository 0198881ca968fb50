/** The entry of the projector's restricted process. The host never imports it. */
import { startPluginNativeProjectorWorker } from '#runtime/native-projector/process/worker.ts';
import { CLAUDE_USER_CONFIG_PROJECTOR } from '../shared/claude-user-config-projector.ts';
import { PRODUCT_NATIVE_OUTPUT_CATALOGUE } from '../shared/native-catalogues.ts';

startPluginNativeProjectorWorker(PRODUCT_NATIVE_OUTPUT_CATALOGUE, [CLAUDE_USER_CONFIG_PROJECTOR]);
