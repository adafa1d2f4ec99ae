/** Says how many chats with one person are protected from screenshots, and whether new ones will be. */
export function protectionSummary(
  { chats, covered }: { chats: number; covered: number },
  byDefault: boolean,
): string {
  if (chats === 0) {
    return byDefault
      ? "New chats will be protected"
      : "Protect chats from the chat menu, or all at once here";
  }
  if (covered === chats && byDefault) return "On for all chats — new chats protected too";
  return covered > 0
    ? `On for ${covered} of ${chats} chats`
    : "Off — protect individual chats from the chat menu";
}
