import type { Relay } from "#relay/relay.ts";

/** Puts a Varo of the older kind, which no call creates, into the relay's file. Gives its id. */
export function plantPublicVaro({ zidure }: Pick<Relay, "zidure">, conductor = ""): string {
  const id = "echo-of-an-older-kind1";
  zidure.store.run(
    `INSERT INTO echoes (id, kind, handle, title, blurb, conductor, created)
      VALUES (?, 'echo', 'tides', 'Tides', 'When the sea comes', ?, ?)`,
    id,
    conductor,
    Date.now() - 400 * 86_400_000,
  );
  return id;
}
