/** The entry of the projector's restricted process. The host never imports it. */
import { startPluginNativeProjectorWorker } from '#runtime/native-projector/process/worker.ts';
import { PRODUCT_NATIVE_OUTPUT_CATALOGUE } from '../shared/native-catalogues.ts';

startPluginNativeProjectorWorker(PRODUCT_NATIVE_OUTPUT_CATALOGUE, []);
