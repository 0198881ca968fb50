import { claimHostApi } from '../ui/adapters/host/claim.ts';
import '../ui/kit/styles.ts';

/** Starts the workbench of this window. */
export function startRendererApplication(): void {
  const hostApi = claimHostApi();
  hostApi.onCloseRequest(() => {
    hostApi.closeHandling();
    hostApi.closeConfirmed();
  });
  document.documentElement.removeAttribute('data-startup-pending');
}
