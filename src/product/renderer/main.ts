import { startRendererApplication } from '#core/renderer/bootstrap/start.ts';

startRendererApplication();
