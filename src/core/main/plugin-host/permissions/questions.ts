/** What the host asks the person on a plugin's behalf, in boxes that the plugin can neither draw nor word. */
import {
  AGENT_TASK_CONSENT_CAPABILITY,
  AGENT_TASK_PROFILE_ROLES,
  type AgentTaskAccessReview,
  type AgentTaskProfileRole,
  type AgentTaskShareAnswer,
  type AgentTaskShareRequest,
  agentTaskSharedProfileScope,
} from '#contracts/plugin-api/agents/tasks/consent.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { MessageBoxOptions, Page, ShellWindow } from '#contracts/shared/shell/index.ts';
import type { PluginConsentSubject } from './consent/contract.ts';
import type { PluginConsentJournal } from './consent/journal.ts';
import { pluginLabel, question, type ShowMessageBox, shownText } from './disclosure.ts';
import { tellDecisionUnsaved } from './permission-review.ts';

/**
 * The mapped type ties this table to the contract's roles: a role added there without a label here
 * fails to compile.
 */
const ROLE_LABELS: Readonly<Record<AgentTaskProfileRole, MessageKey>> = {
  viewer: 'dialogs.agentTaskRoleViewer',
  operator: 'dialogs.agentTaskRoleOperator',
};

/**
 * `sharedProfile` tells whether access stands after the review, `changed` whether the review
 * itself altered it. The answer is frozen, so a receiver can't edit it.
 */
const reviewed = (sharedProfile: boolean, changed: boolean): AgentTaskAccessReview =>
  Object.freeze({ schemaVersion: 1, sharedProfile, changed });

/** Ends a question whose answer is the one that stands already. */
class Unchanged extends Error {}

/**
 * Builds one of two boxes, and the meaning of a button index depends on which. Without a grant, 0
 * is allow and 1 is cancel; with a grant, 0 is keep and 1 is revoke.
 * `reviewAgentTaskSharedProfile` decodes the answer by these positions, so reordering the buttons
 * here would turn a refusal into a grant there.
 */
function sharedProfileQuestion(granted: boolean, variables: { plugin: string; operations: string }): MessageBoxOptions {
  const title = t('dialogs.agentTaskAccessTitle');
  if (!granted) {
    const message = t('dialogs.agentTaskAccessMessage', variables);
    const buttons = [t('dialogs.agentTaskAccessAllow'), t('dialogs.cancel')];
    return question({ title, message, detail: t('dialogs.agentTaskAccessDetail', variables), buttons });
  }
  const message = t('dialogs.agentTaskAccessGrantedMessage', variables);
  const buttons = [t('dialogs.agentTaskAccessKeep'), t('dialogs.agentTaskAccessRevoke')];
  return question({ title, message, detail: t('dialogs.agentTaskAccessGrantedDetail', variables), buttons }, 0);
}

/**
 * Reads the decision that stands, puts the matching question from inside `journal.decide`, and
 * hands the journal a complete row to record. The outcome is then reported as the access that
 * stands now, compared with the access that stood before the question.
 */
export async function reviewAgentTaskSharedProfile(input: {
  readonly journal: PluginConsentJournal;
  readonly subject: PluginConsentSubject | null;
  /** With its texts resolved. */
  readonly manifest: PluginManifest | null;
  readonly window: ShellWindow | null;
  readonly show: ShowMessageBox;
}): Promise<AgentTaskAccessReview> {
  const { journal, subject, manifest, window, show } = input;
  const capability = AGENT_TASK_CONSENT_CAPABILITY;
  const scope = agentTaskSharedProfileScope(manifest?.contributes?.agentTaskAccess);
  // A review needs a scope declared in the manifest, a subject to record it for, and the
  // capability listed. If one is missing, the answer is "not shared, not changed", with no box and
  // no look into the journal.
  if (!scope || !subject || !manifest?.capabilities?.includes(capability)) return reviewed(false, false);
  // Read before the question, because this row picks the wording, decodes the answer and supplies
  // the revision sent with the new decision.
  const row = journal.current(subject, capability, scope);
  const granted = row?.decision === 'grant';
  const variables = { plugin: pluginLabel(subject.pluginId, manifest.name), operations: scope.operations.join(', ') };
  // Set once the callback runs, so that the warning about an unsaved decision appears only to a
  // person who was asked in this call.
  let asked = false;
  try {
    const result = await journal.decide(subject, capability, scope, async () => {
      asked = true;
      const answer = await show(sharedProfileQuestion(granted, variables), window ?? undefined);
      // An unexpected index leaves things as they are. With a grant, only 1 gives `deny`, while 0
      // or 5 gives `grant`; without one, only 0 gives `grant`, and 1 or 5 gives `deny`.
      const decision = (granted ? answer !== 1 : answer === 0) ? 'grant' : 'deny';
      // Leaves the callback without a row to write when the answer repeats the recorded decision.
      // With no row yet, a cancel doesn't match anything, so it goes on and is proposed as a first
      // `deny`.
      if (row?.decision === decision) throw new Unchanged();
      // The revision belongs to the row on which the question was based, not to one read after the
      // person answered. Null says that there was no row then.
      const ifRevision = row?.revision ?? null;
      return {
        subject,
        capability,
        scope,
        requested: scope,
        decision,
        grantSource: 'user',
        userGesture: true,
        ifRevision,
      };
    });
    // Other outcomes fall through to the last line, which asks the journal what stands.
    if (result.outcome === 'written') {
      if (asked && !result.saved) await tellDecisionUnsaved(show, window);
      const stands = result.entry.decision === 'grant';
      // Compares access, not rows: a first cancel may write a `deny` row, yet `stands` and
      // `granted` are both false, so `changed` is false.
      return reviewed(stands, stands !== granted);
    }
  } catch (error) {
    // Only the private signal for an unchanged answer ends here; a failure of the journal or the
    // box goes on to the caller.
    if (!(error instanceof Unchanged)) throw error;
  }
  // Reads the journal again instead of reusing `granted`, since the row may have been replaced
  // while the box was open.
  return reviewed(journal.current(subject, capability, scope)?.decision === 'grant', false);
}

/** Records nothing: the window writes the share. */
export async function reviewAgentTaskShare(input: {
  readonly pluginId: string;
  readonly manifest: PluginManifest | null;
  readonly request: AgentTaskShareRequest;
  readonly window: ShellWindow | null;
  readonly show: ShowMessageBox;
}): Promise<AgentTaskShareAnswer> {
  const { pluginId, manifest, request, window, show } = input;
  // A plugin that doesn't declare task access gets the same answer as a person's cancel, and no
  // box opens.
  if (!manifest?.contributes?.agentTaskAccess) return 'cancel';
  const { current } = request;
  // One list serves as button order and as answer table, so labels and answers can't drift apart.
  // `unshare` is offered only when a share exists, which moves `cancel` one place further; code
  // should therefore look answers up here and not count on fixed numbers.
  const choices: AgentTaskShareAnswer[] = [
    ...AGENT_TASK_PROFILE_ROLES,
    ...(current ? ['unshare' as const] : []),
    'cancel',
  ];
  // The two early returns leave only roles, which is what lets `ROLE_LABELS` be indexed. The role
  // already shared is worded as keeping it, though choosing it still answers that role.
  const labelOf = (choice: AgentTaskShareAnswer): string => {
    if (choice === 'cancel') return t('dialogs.cancel');
    if (choice === 'unshare') return t('dialogs.agentTaskShareStop');
    const role = t(ROLE_LABELS[choice]);
    return choice === current ? t('dialogs.agentTaskShareKeep', { role }) : role;
  };
  // The title comes with the request, so it goes through `shownText` before it is placed in the
  // host's wording.
  const variables = { plugin: pluginLabel(pluginId, manifest.name), task: shownText(request.title) };
  const texts = {
    title: t('dialogs.agentTaskShareTitle'),
    message: current
      ? t('dialogs.agentTaskShareSharedMessage', { ...variables, role: t(ROLE_LABELS[current]) })
      : t('dialogs.agentTaskShareMessage', variables),
    detail: t('dialogs.agentTaskShareDetail', variables),
    buttons: choices.map(labelOf),
  };
  // An index outside the list finds nothing and becomes `cancel`, so an unexpected answer can't
  // choose a role.
  return choices[await show(question(texts), window ?? undefined)] ?? 'cancel';
}

/**
 * `windowFor` may answer null, which `confirm` takes as a refusal. `packageName` may have no name
 * to give; `pluginLabel` receives that result together with the id.
 */
export interface PluginConfirmationPorts {
  readonly packageName: (pluginId: string) => PluginManifest['name'] | null | undefined;
  readonly windowFor: (page: Page) => ShellWindow | null;
  readonly show: ShowMessageBox;
}

/**
 * Both texts pass through `shownText` on their way into the question, while `bytes` stays a number
 * for the translation to place.
 */
export interface SecretImportFacts {
  readonly pluginId: string;
  readonly slotTitle: string;
  readonly resourceName: string;
  readonly bytes: number;
}

export interface OriginGrantFacts {
  readonly pluginId: string;
  readonly scopeId: string;
  readonly origin: string;
}

/** A question that can't be shown is a "no". */
async function confirm(
  ports: PluginConfirmationPorts,
  page: Page,
  kind: 'secretImport' | 'originGrant',
  pluginId: string,
  facts: Readonly<Record<string, string | number>>,
): Promise<boolean> {
  // Checks for a destroyed page first, so `windowFor` is asked only about a page that still
  // exists.
  const window = page.destroyed ? null : ports.windowFor(page);
  if (!window) return false;
  const variables = { plugin: pluginLabel(pluginId, ports.packageName(pluginId)), ...facts };
  // The message keys are put together from `kind`: `secretImport` needs
  // `dialogs.secretImportTitle`, `Message`, `Detail` and `Confirm`. A new kind needs all four
  // texts in the catalogue.
  const texts = {
    title: t(`dialogs.${kind}Title`),
    message: t(`dialogs.${kind}Message`, variables),
    detail: t(`dialogs.${kind}Detail`, variables),
    buttons: [t(`dialogs.${kind}Confirm`), t('dialogs.cancel')],
  };
  // Consent is the first button alone. Cancel is 1, and every other index also counts as "no".
  return (await ports.show(question(texts), window)) === 0;
}

/**
 * Binds the ports once and returns the function that asks for a given page, so its callers need to
 * pass only the page and the facts.
 */
export function confirmPluginSecretImport(ports: PluginConfirmationPorts) {
  return (page: Page, { pluginId, slotTitle, resourceName, bytes }: SecretImportFacts): Promise<boolean> =>
    confirm(ports, page, 'secretImport', pluginId, {
      file: shownText(resourceName),
      slot: shownText(slotTitle),
      bytes,
    });
}

/**
 * Bound to its ports in the same way; the origin is the one fact that joins the plugin's label in
 * the texts.
 */
export function confirmPluginOriginGrant(ports: PluginConfirmationPorts) {
  return (page: Page, { pluginId, origin }: OriginGrantFacts): Promise<boolean> =>
    confirm(ports, page, 'originGrant', pluginId, { origin });
}
