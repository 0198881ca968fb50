/** Marks of a command line that carries a secret. */
const PRIVATE_COMMANDS: readonly RegExp[] = [
  // Shells leave such lines out of their own history too.
  /^[ \t]/,
  // An assignment to a variable that is named for a secret.
  /(?:^|\s)(?:\$env:|\$)?(?=\w*(?:TOKEN|PASSWORD|PASSWD|SECRET|API_KEY))\w+\s*=/i,
  /(?:^|\s)--?(?:password|passwd|token|secret|api-key|api_key|apikey)[=\s]/i,
  /(?:^|\s)authorization\s*:/i,
  /(?:^|\s)bearer\s+[a-z\d._~-]{8}/i,
  // The same assignment in fish.
  /(?:^|\s)set\s+(?:-[a-z]+\s+)*(?=\w*(?:TOKEN|PASSWORD|PASSWD|SECRET|API_KEY))\w+\s+\S/i,
  /(?:^|\s)(?:-u|--user)[=\s]\s*[^\s:]+:\S/i,
  // Credentials in an address, and in its query.
  /\b[a-z][a-z\d+.-]*:\/\/[^\s/:@]+:[^\s/@]+@/i,
  /[?&](?:access_token|accesstoken|api_key|apikey|token|password|secret)=[^\s&#]/i,
];

/** Whether a command line looks as if it held a secret. Such a command must never enter a history. */
export function isPrivateTerminalCommand(command: string): boolean {
  return PRIVATE_COMMANDS.some((mark) => mark.test(command));
}
