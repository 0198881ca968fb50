/**
 * Loaded into a formatter that may read a project's configuration but run none of its code: whatever does not lie in
 * the folder that this script's own address names is refused, data excepted.
 */
import { isBuiltin, registerHooks } from 'node:module';
import { PROJECT_CODE_REFUSED } from './limits.ts';

const own = new URL(import.meta.url).searchParams.get('own')!;

registerHooks({
  load(url, context, next) {
    if (context.format !== 'json' && !isBuiltin(url) && !url.startsWith(own))
      throw new Error(`${PROJECT_CODE_REFUSED}: ${url}`);
    return next(url, context);
  },
});
