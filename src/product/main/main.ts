import { fileURLToPath } from 'node:url';
import { startMainApplication } from '#core/main/bootstrap/main.ts';
import { PRODUCT_NATIVE_CATALOGUES } from '../shared/native-catalogues.ts';

// Built, this file lies in `dist/host`.
await startMainApplication(fileURLToPath(new URL('..', import.meta.url)), { pluginHost: PRODUCT_NATIVE_CATALOGUES });
