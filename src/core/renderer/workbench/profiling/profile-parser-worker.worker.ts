import type { ProfileParseAnswer, ProfileParseRequest } from '#core/shared/developer/insights/profile-document.ts';
import { parseProfile } from '#core/shared/developer/insights/profile-parser/parse-profile.ts';
import { prepareProfilePresentation } from '#core/shared/developer/insights/profile-presentation.ts';

const scope = self as unknown as {
  onmessage: (event: { readonly data: ProfileParseRequest }) => void;
  postMessage(answer: ProfileParseAnswer): void;
};

scope.onmessage = async ({ data }) => {
  let fallback = 'Invalid profile';
  try {
    const document = await parseProfile(data.path, new Uint8Array(data.bytes));
    fallback = 'Profile aggregation refused';
    scope.postMessage({ ok: true, document: prepareProfilePresentation(document) });
  } catch (error) {
    scope.postMessage({ ok: false, reason: (error instanceof Error && error.message) || fallback });
  }
};
