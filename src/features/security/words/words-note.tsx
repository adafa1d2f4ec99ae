import type { ReactElement } from "react";
import type { Place } from "#ui/over/place.ts";
import { Text } from "#ui/text/text.tsx";

/** Adds to the question before the account leaves this device what becomes of its words. Nothing where another one has them. */
export async function wordsNote({ app }: Place): Promise<ReactElement | undefined> {
  const areKept = await app.devices.wordsAreElsewhere();
  return areKept ? undefined : <WordsNote isCertain={areKept === false} />;
}

/** For an account that isn't open, nobody can tell. */
export function WordsNote({ isCertain = false }: { isCertain?: boolean }) {
  return (
    <Text as="p">
      {isCertain
        ? "No other device that you use keeps your 12 words. Have them on paper, and type them on the device that you use next: without them, a linked one is cut off from your friends within two months."
        : "Velmura can’t tell right now whether another device keeps your 12 words. Have them on paper, and type them on the device that you use next: without them, a linked one is cut off from your friends within two months."}
    </Text>
  );
}
