import type { ReactElement } from "react";
import type { Place } from "#ui/over/place.ts";
import { Text } from "#ui/text/text.tsx";

/** Adds to the question before the account leaves this device what becomes of its words. Nothing where another one has them. */
export async function wordsNote({ app }: Place): Promise<ReactElement | undefined> {
  const areKept = await app.devices.wordsAreElsewhere();
  if (areKept) return undefined;
  return (
    <Text as="p">
      {areKept === undefined
        ? "Velmura can’t tell right now whether another device keeps your 12 words. Have them on paper, and type them on one that you keep: without them, your other devices are cut off from your friends within two months."
        : "No other device that you use keeps your 12 words. Have them on paper, and type them on one that you keep: without them, your other devices are cut off from your friends within two months."}
    </Text>
  );
}
