/*
 * A small form that asks for a name and a password and hands the answer to `send` as a command.
 * The pane calls `show` with each snapshot, and the login in it decides whether the form is seen
 * and which origin an answer goes to. The form does not hide itself after an answer: that waits
 * for a snapshot without a login.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { WebPreviewCommand, WebPreviewSnapshot } from '#contracts/shared/web-preview.ts';
import { element } from '../kit/element.ts';
import { kitButton, setKitButtonContent } from '../kit/kit-button.ts';

/** Says that a server wants a login, which the person may give or not. It never takes the keyboard by itself. */
export class LoginBar {
  readonly el: HTMLFormElement;
  readonly #question = element('span', { role: 'status' });
  /**
   * A field initializer may call `#field`, since private methods are in place before the fields
   * are set.
   */
  readonly #name = this.#field('text');
  readonly #password = this.#field('password');
  readonly #accept = element('button', { type: 'submit', class: 'v-btn v-primary v-mini' });
  readonly #decline: HTMLButtonElement;
  #login: WebPreviewSnapshot['login'];
  #origin = '';

  constructor(send: (command: WebPreviewCommand) => void) {
    const answer = (type: 'sign-in' | 'decline-login'): void => {
      // A submit may still come when no login is wanted; there is then no origin to answer.
      if (!this.#login) return;
      const { origin } = this.#login;
      const [name, password] = [this.#name.value, this.#password.value];
      // The password leaves the page with either answer, and before `send` runs, whose result may
      // draw the form again. The name stays for another try.
      this.#password.value = '';
      send(type === 'sign-in' ? { type, origin, name, password } : { type, origin });
    };
    // The label is empty until `refreshLabels` fills it, which `show` does each time.
    this.#decline = kitButton({ label: '', variant: 'ghost', onClick: () => answer('decline-login') });
    const onsubmit = (event: Event): void => {
      // Without this the browser would submit the form itself and load the page anew.
      event.preventDefault();
      answer('sign-in');
    };
    this.el = element(
      'form',
      { class: 'web-preview-login', hidden: true, onsubmit },
      this.#question,
      this.#name,
      this.#password,
      this.#accept,
      this.#decline,
    );
  }

  show(login: WebPreviewSnapshot['login']): void {
    // What was typed for one server is not for another.
    if (login && login.origin !== this.#origin) this.el.reset();
    // Kept when the login goes away, so a server that refuses and asks again finds the name still
    // there, while another origin gets an empty form.
    if (login) this.#origin = login.origin;
    this.#login = login;
    this.el.hidden = !login;
    this.refreshLabels();
  }

  refreshLabels(): void {
    // With no login the question gets an empty origin, which nobody sees because the form is
    // hidden.
    const { origin = '', isRefused = false } = this.#login ?? {};
    this.#question.textContent = t(isRefused ? 'webPreview.loginRefused' : 'webPreview.loginWanted', { origin });
    this.#name.placeholder = this.#name.ariaLabel = t('webPreview.loginName');
    this.#password.placeholder = this.#password.ariaLabel = t('webPreview.loginPassword');
    setKitButtonContent(this.#accept, { label: t('webPreview.signIn'), showLabel: true });
    setKitButtonContent(this.#decline, { label: t('webPreview.cancel'), showLabel: true });
  }

  #field(type: 'text' | 'password'): HTMLInputElement {
    return element('input', { class: 'v-input', type, spellcheck: false, autocomplete: 'off' });
  }
}
