/** Ends as soon as nobody talks to it. */
process.stdin.resume();
