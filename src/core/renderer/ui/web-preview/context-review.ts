/** What a pane lays over its page: a capture to review, or the page's picture to pick an element from. */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { WebPreviewContext } from '#contracts/shared/web-preview.ts';
import { element } from '../kit/element.ts';
import { kitButton } from '../kit/kit-button.ts';

/**
 * Both overlays go through here, so closing by Escape is the same for each. The listener sits on
 * the box itself and hears a key only while the focus is inside it.
 */
function overlay(className: string, label: string, dismiss: () => void, ...children: HTMLElement[]): HTMLElement {
  const onkeydown = (event: KeyboardEvent): void => {
    if (event.key !== 'Escape') return;
    // Without this, a handler further up the page would act on the same Escape too.
    event.stopPropagation();
    dismiss();
  };
  // The -1 keeps the box out of the tab order but lets a script focus it, as the pane does right
  // after drawing, so that Escape works at once.
  return element('div', { class: className, role: 'group', 'aria-label': label, tabindex: -1, onkeydown }, ...children);
}

/** `stage` never rejects; its button waits for it. */
export function contextReview(
  context: WebPreviewContext,
  stage: () => Promise<void>,
  dismiss: () => void,
): HTMLElement {
  const { kind, bytes, redactions, imageDataUrl, text = '' } = context;
  const stageButton = kitButton({
    label: t('webPreview.stage'),
    variant: 'primary',
    onClick() {
      // Disabled until the promise settles, so a second click cannot stage the same capture twice.
      stageButton.disabled = true;
      // `finally` passes a rejection on and nothing here catches it, hence the demand that `stage`
      // does not reject.
      void stage().finally(() => (stageButton.disabled = false));
    },
  });
  stageButton.dataset['webPreviewStage'] = kind;
  return overlay(
    'web-preview-review',
    t('webPreview.contextReview'),
    dismiss,
    element('h2', {}, t('webPreview.contextTitle', { title: t(`webPreview.${kind}`), bytes, redactions })),
    element('p', {}, t('webPreview.contextHint')),
    imageDataUrl
      ? element('img', { src: imageDataUrl, alt: t('webPreview.screenshotAlt') })
      : element('pre', { tabindex: 0 }, text),
    element('footer', {}, stageButton, kitButton({ label: t('webPreview.cancel'), onClick: dismiss })),
  );
}

/** `pick` gets the place in the picture, each way from 0 to 1. */
export function elementPicker(
  imageDataUrl: string,
  pick: (across: number, down: number) => void,
  dismiss: () => void,
): HTMLElement {
  const hint = t('webPreview.pickHint');
  const image = element('img', {
    src: imageDataUrl,
    alt: hint,
    title: hint,
    draggable: false,
    onclick({ clientX, clientY }) {
      // Measured at the click, so the numbers hold however the picture is scaled or moved by then.
      const { left, top, width, height } = image.getBoundingClientRect();
      // A click at 150 on a picture that starts at 50 and is 400 wide gives (150 - 50) / 400 =
      // 0.25 across.
      pick((clientX - left) / width, (clientY - top) / height);
    },
  });
  const cancel = kitButton({ label: t('webPreview.cancel'), onClick: dismiss });
  return overlay('web-preview-picker', hint, dismiss, image, element('footer', {}, element('span', {}, hint), cancel));
}
