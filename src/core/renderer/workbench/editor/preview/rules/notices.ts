/** Tells a person of the rules that could draw part of a document and did not. */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../../ui/kit/element.ts';
import { kitButton } from '../../../../ui/kit/kit-button.ts';
import type { MarkdownBinding } from '../contract.ts';
import { markdownWorkspacePort } from '../registries.ts';
import type { MarkdownSegment } from '../render/render-request.ts';
import { ruleKey } from './registry.ts';

interface Withheld {
  readonly rule: { readonly pluginId: string; readonly id: string; readonly contractDigest?: string };
  readonly decision: { readonly reason: string | null };
  /** Saves this rule as the provider that a plugin's view asks for. */
  readonly choose?: (() => Promise<void>) | undefined;
}

export interface TransformNotice extends Withheld {
  readonly disposition: 'offer' | 'marker';
  /** Saving this lets the rule run: for an offer, and to bind anew a rule that has changed. */
  readonly binding?: MarkdownBinding | undefined;
}

/** Stands in the place of what a required rule would have drawn. */
export type TransformRemedy = Withheld & MarkdownSegment;

/** For as long as the window lives. A rule that changes is offered again. */
const dismissedOffers = new Set<string>();
const offerKey = ({ rule }: Withheld): string => `${ruleKey(rule)}@${rule.contractDigest ?? ''}`;

const REASONS: Readonly<Record<string, MessageKey>> = {
  markdown_requirement_digest_changed: 'preview.transformChanged',
  markdown_requirement_unbound: 'preview.transformUnbound',
  markdown_requirement_grant_missing: 'preview.transformNoAccess',
  markdown_provider_not_started: 'preview.transformNotStarted',
};

function sentence(key: MessageKey, { rule, decision: { reason } }: Withheld): HTMLElement {
  const why = reason ? t(REASONS[reason] ?? 'preview.transformNotHere') : '';
  return element('span', { title: reason ?? undefined }, t(key, { rule: rule.id, plugin: rule.pluginId, reason: why }));
}

export function markdownTransformNoticesElement(notices: readonly TransformNotice[]): HTMLElement | undefined {
  const byRule = [...Map.groupBy(notices, offerKey)].filter(([key]) => !dismissedOffers.has(key));
  const rows = byRule.map(([, [first]]) => noticeRow(first!));
  return rows.length === 0 ? undefined : element('div', { class: 'md-transform-notices', role: 'note' }, ...rows);
}

function noticeRow(notice: TransformNotice): HTMLElement {
  const { disposition, choose, binding } = notice;
  const text = sentence(disposition === 'offer' ? 'preview.transformOffer' : 'preview.transformUnavailable', notice);
  const row = element('div', { class: `md-transform-notice md-transform-${disposition}` }, text);
  const port = markdownWorkspacePort();
  if (choose) row.append(choiceButton(t('preview.transformChoose'), choose, notice));
  else if (binding && port) {
    const onClick = (): void => {
      dismissedOffers.add(offerKey(notice));
      row.remove();
    };
    row.append(
      choiceButton(t('preview.transformEnable'), () => port.enable(binding), notice),
      kitButton({ label: t('preview.transformDismiss'), variant: 'ghost', onClick }),
    );
  }
  return row;
}

export function markdownTransformRemedyElement(remedy: TransformRemedy): HTMLElement {
  const note = element(
    'div',
    { class: 'md-transform-unavailable', role: 'note' },
    sentence('preview.transformRemedy', remedy),
  );
  if (remedy.choose) note.append(' ', choiceButton(t('preview.transformChoose'), remedy.choose, remedy));
  return note;
}

/** After a success it stays disabled: the document is drawn anew. */
function choiceButton(label: string, run: () => Promise<void>, { rule }: Withheld): HTMLButtonElement {
  const button = kitButton({
    label,
    onClick() {
      button.disabled = true;
      run().catch((error: unknown) => {
        button.disabled = false;
        console.error(`[markdown] could not save the binding of ${ruleKey(rule)}`, error);
      });
    },
  });
  return button;
}
