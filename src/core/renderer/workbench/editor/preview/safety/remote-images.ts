import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../../ui/kit/element.ts';
import type { RequestRemoteImage } from '../contract.ts';

/** Pictures that every browser draws and that can't run anything. */
export const PREVIEW_IMAGE_TYPES: ReadonlySet<string> = new Set([
  'image/png',
  'image/jpeg',
  'image/gif',
  'image/webp',
  'image/avif',
  'image/bmp',
  'image/x-icon',
  'image/vnd.microsoft.icon',
]);

let requestImage: RequestRemoteImage | null = null;

export function setRemoteImageRequest(request: RequestRemoteImage | null): void {
  requestImage = request;
}

/** Lets a click on the button of a remote image load it. After a failure the button can be tried again. */
export function hydrateRemoteImages(root: ParentNode): void {
  for (const button of root.querySelectorAll<HTMLButtonElement>('button.remote-image[data-remote-src]')) {
    button.addEventListener('click', () => void loadImage(button));
  }
}

async function loadImage(button: HTMLButtonElement): Promise<void> {
  const url = button.dataset['remoteSrc'] ?? '';
  if (url === '' || button.dataset['loading'] === 'true') return;
  button.dataset['loading'] = 'true';
  const answer = await requestImage?.({ url }).catch((error: unknown) => ({ ok: false, error: messageOf(error) }));
  delete button.dataset['loading'];
  if (!answer?.ok || !('base64' in answer) || answer.base64 === undefined) {
    fail(button, answer?.error || t('preview.imageFailed'));
    return;
  }
  const type = (answer.contentType ?? '').split(';', 1)[0]!.trim().toLowerCase();
  if (!PREVIEW_IMAGE_TYPES.has(type)) {
    fail(button, t('preview.imageNotAnImage', { type: type || '—' }));
    return;
  }
  button.replaceWith(element('img', { src: `data:${type};base64,${answer.base64}`, alt: button.textContent }));
}

function fail(button: HTMLButtonElement, reason: string): void {
  button.classList.add('remote-image-failed');
  button.title = reason;
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : '';
}
