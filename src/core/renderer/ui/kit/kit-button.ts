import { element } from './element.ts';
import { icon, type IconName } from './icon.ts';

export interface KitButtonContent {
  /** Shown unless the icon stands alone; always the accessible name. */
  readonly label: string;
  readonly icon?: IconName | undefined;
  /** Shows the label beside the icon. */
  readonly showLabel?: boolean | undefined;
  /** The tooltip, if the label does not say enough. */
  readonly title?: string | undefined;
}

export interface KitButtonOptions extends KitButtonContent {
  readonly onClick: (event: MouseEvent) => void;
  /** Quiet for an icon alone, neutral otherwise. A screen has one primary button. */
  readonly variant?: 'default' | 'primary' | 'ghost' | 'danger' | undefined;
  readonly className?: string | undefined;
  readonly disabled?: boolean | undefined;
}

/** A button in the look that the workbench's own views and those of plugins share. */
export function kitButton(options: KitButtonOptions): HTMLButtonElement {
  const iconOnly = isIconOnly(options);
  const variant = options.variant ?? (iconOnly ? 'ghost' : 'default');
  const classes = ['v-btn', variant !== 'default' && `v-${variant}`, iconOnly ? 'v-icon' : 'v-mini', options.className];
  const button = element('button', {
    type: 'button',
    class: classes.filter(Boolean).join(' '),
    disabled: options.disabled,
    onclick: (event) => {
      if (!button.disabled) options.onClick(event);
    },
  });
  setKitButtonContent(button, options);
  return button;
}

/** Relabels a kit button in place, for instance after a change of the language. */
export function setKitButtonContent(button: HTMLButtonElement, content: KitButtonContent): void {
  if (content.icon) {
    button.dataset['icon'] = content.icon;
    button.replaceChildren(icon(content.icon), ...(isIconOnly(content) ? [] : [element('span', {}, content.label)]));
  } else {
    delete button.dataset['icon'];
    button.textContent = content.label;
  }
  button.setAttribute('aria-label', content.label);
  button.title = content.title ?? content.label;
}

function isIconOnly(content: KitButtonContent): boolean {
  return content.icon !== undefined && !content.showLabel;
}
