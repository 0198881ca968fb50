/*
 * Creates the language features and ties them to each other. The document sync stands in the
 * middle: when it opens, closes or resets a document, its callbacks pass that on to symbols,
 * navigation, decorations and the stored findings. Parts that need each other both ways are
 * reached through functions, so they are looked up at call time and not while they are being made.
 */
import type { DiagnosticsStore } from '../../../model/diagnostics/diagnostics-store.ts';
import type { LanguageServerInstalls } from '../../../model/symbols/server-installs.ts';
import { LanguageDocumentSync } from '../language-services/document-sync.ts';
import { FileMoves } from '../language-services/file-moves.ts';
import { LanguageFeatureController } from '../language-services/language-features.ts';
import { createCodeLensHost } from '../language-services/lenses/lens-host.ts';
import { LanguageServiceResets } from '../language-services/service-resets.ts';
import { CodeNavigationController } from '../navigation/navigation-controller.ts';
import type { WorkbenchReferences } from '../navigation/routes.ts';
import { CodeWorkbenchSymbols } from '../symbols/code-symbols.ts';
import type { CodeContext } from './contract.ts';
import type { DiagnosticPublications } from './diagnostic-publications.ts';

/** What the hub has from the window's start on. */
export interface CodeModels {
  readonly diagnostics: DiagnosticsStore;
  readonly diagnosticPublications: DiagnosticPublications;
  readonly installs: LanguageServerInstalls;
  readonly references: WorkbenchReferences;
  /** Takes back what servers found in a file. */
  readonly forgetFindings: (filePath: string) => void;
}

/** The code features that are loaded with the window's first editor. */
export interface CodeServices {
  readonly sync: LanguageDocumentSync;
  readonly languageFeatures: LanguageFeatureController;
  readonly navigation: CodeNavigationController;
  readonly symbols: CodeWorkbenchSymbols;
  readonly resets: LanguageServiceResets;
  readonly fileMoves: FileMoves;
}

export function createCodeWorkbenchLanguageControllers(context: CodeContext, models: CodeModels): CodeServices {
  // These callbacks name constants that are declared further down. They may run only after this
  // function has got past those declarations; a call from within the constructor would throw a
  // ReferenceError.
  const sync = new LanguageDocumentSync(context, {
    opened(tabId) {
      symbols.documentOpened(tabId);
      navigation.scheduleHighlights(tabId);
      languageFeatures.decorations.refresh(tabId);
    },
    closed(filePath) {
      navigation.documentClosed(filePath);
      models.forgetFindings(filePath);
    },
    reset: () => navigation.reset(),
  });
  // The lens host is made before symbols and navigation exist, and the features need the lens
  // host, hence the two getters.
  const codeLens = createCodeLensHost(context, { symbols: () => symbols, navigation: () => navigation });
  const languageFeatures: LanguageFeatureController = new LanguageFeatureController(context, sync, codeLens);
  const navigation: CodeNavigationController = new CodeNavigationController(context, sync, {
    references: () => models.references.presenter(),
    editingMenuItems: (tabId, offset) => languageFeatures.editingMenuItems(tabId, offset),
  });
  // Reads `documentSymbolProjection` at once, not through a getter, so it has to come after
  // `languageFeatures`.
  const symbols = new CodeWorkbenchSymbols(context, models.installs, languageFeatures.documentSymbolProjection);
  const resets = new LanguageServiceResets(context, { ...models, sync, features: languageFeatures, symbols });
  return { sync, languageFeatures, navigation, symbols, resets, fileMoves: new FileMoves(context, sync) };
}
