/*
 * Opens dialogs, the quick pick and the context menu in a real browser page, and checks that each
 * fits the window, cuts off no button text and passes the axe rules. The openers run once for
 * every pairing of width, language and theme. A test sets up the page first, then opens its prompt
 * and looks the box up by its ARIA attributes. The cleanup has to close that box, or the next test
 * could find the old one.
 */
import axe from 'axe-core';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { LanguageCode } from '#contracts/shared/i18n/languages.ts';
import { setLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { DARK_MODERN, LIGHT_MODERN, VORN_DARK } from '#core/shared/themes/builtin.ts';
import { themeCssVars } from '#core/shared/themes/css-variables.ts';
import '../kit/styles.ts';
import { showContextMenu } from '../menus/context-menu.ts';
import { showQuickPick } from '../quick-pick/quick-pick.ts';
import { confirmAgentRunDialog } from './agent-run-dialog.ts';
import { confirmUnsavedDialog } from './choose-dialog.ts';
import { pickDialog } from './pick-dialog.ts';
import { promptDialog } from './prompt-dialog.ts';

/**
 * Lengths grow with the index: entry 3 is "3 word word word ", and entry 29 has 148 characters.
 */
const words = Array.from({ length: 30 }, (_, index) => `${index} ${'word '.repeat(index)}`);

/**
 * Functions, so that the texts are read after the test has set its language.
 */
const prompts: Readonly<Record<string, () => unknown>> = {
  unsaved: () => confirmUnsavedDialog(() => t('dialogs.save'), 'harmonics.ts '.repeat(12)),
  agent: () =>
    confirmAgentRunDialog({
      title: 'A helper with a long name',
      command: 'x'.repeat(400),
      cwd: '/work',
      sendsOutput: false,
      capabilities: ['read-files'],
    }),
  prompt: () => promptDialog(() => t('dialogs.filter'), { placeholder: 'Token', pluginName: 'Harbour' }),
  picker: () =>
    pickDialog(
      () => t('dialogs.choose'),
      words.map((label) => ({ value: label, label, hint: label })),
    ),
  quickPick: () =>
    showQuickPick({
      placeholder: t('palette.commandPlaceholder'),
      items: words.map((label) => ({ id: label, label, description: label, keybinding: 'Ctrl+K', group: 'Group' })),
    }),
  menu: () =>
    showContextMenu(
      600,
      500,
      words.map((label) => ({ label, keybinding: 'Ctrl+K', action: vi.fn() })),
    ),
};

afterEach(async () => {
  await userEvent.keyboard('{Escape}');
  // Escape must really have closed the prompt; one left open would still match the selector in the
  // next test.
  expect(document.querySelector('[aria-modal], [role=menu]')).toBeNull();
});

describe.each([
  [900, 'ru', VORN_DARK],
  [900, 'en', LIGHT_MODERN],
  [1440, 'ru', DARK_MODERN],
] as const)('in a window of %d px, in %s', (width, language: LanguageCode, theme) => {
  test.each(Object.keys(prompts))('the %s is whole, readable and open to all', async (name) => {
    await page.viewport(width, 600);
    setLanguage(language);
    document.documentElement.lang = language;
    document.title = 'Vorn';
    for (const [variable, color] of themeCssVars(theme)) document.documentElement.style.setProperty(variable, color);
    void prompts[name]?.();
    const box = await vi.waitUntil(() => document.querySelector<HTMLElement>('[aria-modal=true], [role=menu]'));
    // The box can appear before its content is ready, so measuring waits until nothing is marked
    // busy.
    await vi.waitFor(() => expect(document.querySelector('[aria-busy=true]')).toBeNull());

    const { left, top, right, bottom } = box.getBoundingClientRect();
    expect(left >= 0 && top >= 0 && right <= width && bottom <= 600).toBe(true);
    // A button's scrollWidth exceeds its clientWidth when its text does not fit.
    const cut = [...box.querySelectorAll('.welcome-btn')].filter((button) => button.scrollWidth > button.clientWidth);
    expect(cut).toEqual([]);

    // The region rule wants page content inside landmarks, which says nothing about a lone box.
    const { violations } = await axe.run(box, { rules: { region: { enabled: false } } });
    expect(violations.map(({ id, nodes }) => [id, nodes[0]?.html, nodes[0]?.failureSummary])).toEqual([]);
  });
});
