import { startRendererApplication } from '#core/renderer/bootstrap/start.ts';

void startRendererApplication();
