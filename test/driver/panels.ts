import type { Locator } from 'playwright-core';
import { expect } from 'vitest';

const PATIENT = { timeout: 90_000, interval: 100 };

/**
 * Opens the panel behind an icon until `part` of it is there. The last session may have left it open, when a press
 * would close it; an update closes it a moment after the new version shows.
 */
export async function openPanel(icon: Locator, part: Locator, patience = PATIENT): Promise<void> {
  const isShown = async (): Promise<boolean> => {
    if (await part.isVisible()) return true;
    const isOpen = /\bactive\b/.test((await icon.getAttribute('class', patience)) ?? '');
    if (!isOpen) await icon.click(patience);
    return false;
  };
  await expect.poll(isShown, patience).toBe(true);
}
