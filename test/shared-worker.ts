import { DEFAULT_LANGUAGE } from '#contracts/shared/i18n/languages.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { useFileLeaseDirectory } from '#core/main/filesystem/durable/lease-file.ts';
import { afterAll, vi } from 'vitest';

// Files that run one after the other in one worker share its modules. Each finds them as in a new one.
setLanguage(DEFAULT_LANGUAGE);
useFileLeaseDirectory();
afterAll(() => void vi.useRealTimers());
