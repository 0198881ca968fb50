const PLAIN_CHARACTERS = /^[\w./+=][\w./+=:@ -]*$/;
const READS_AS_STRUCTURE = /: |[: ]$/;
const READS_AS_WORD = /^(?:y|n|yes|no|on|off|true|false|null|\+?\.inf|\.nan)$/i;
const READS_AS_NUMBER = /^(?:\+?0x[\da-f]+|\+?0o[0-7]+|\+?(?:\d[\d_]*)?(?:\.\d*)?(?:e[+-]?\d+)?)$/i;

/** A text as a YAML scalar that reads back as that text: plain where that is safe, else in double quotes. */
export function yamlScalar(text: string): string {
  const isPlain =
    PLAIN_CHARACTERS.test(text) &&
    ![READS_AS_STRUCTURE, READS_AS_WORD, READS_AS_NUMBER].some((form) => form.test(text));
  return isPlain ? text : JSON.stringify(text);
}
