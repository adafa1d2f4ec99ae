const version = 1;

/** What this build can do beyond the basics. A relay answers with what it can do. */
export const knownCaps = [
  "send_batch",
  "ephemeral",
  "wake_class",
  "routing",
  "lost",
  "board_gate",
  "presence_many",
  "chunked_media",
] as const;

/** Every request tells the relay what this build speaks. */
export const protocolHeader = `${version};caps=${knownCaps.join(",")}`;
