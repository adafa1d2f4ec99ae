/** An account has two: the real one, and the one that the quiet session shows. */
export function historyNames(slot: string): { main: string; quiet: string } {
  const suffix = slot && `-${slot}`;
  return { main: `velmura_messages${suffix}.db`, quiet: `velmura_messages_b${suffix}.db` };
}
