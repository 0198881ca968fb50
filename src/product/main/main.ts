import { fileURLToPath } from 'node:url';
import { startMainApplication } from '#core/main/bootstrap/main.ts';

// Built, this file lies in `dist/host`.
const built = fileURLToPath(new URL('..', import.meta.url));
await startMainApplication(built, async () => (await import('./product.ts')).composeProduct(built));
