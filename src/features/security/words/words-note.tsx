import type { ReactElement } from "react";
import type { Place } from "#ui/over/place.ts";
import { Text } from "#ui/text/text.tsx";

/**
 * Adds to the question before the account leaves this device, or the one that is `leaving`, what becomes of its words. Nothing where they
 * stay.
 */
export async function wordsNote({ app }: Place, leaving?: string): Promise<ReactElement | undefined> {
  const areKept = await app.devices.wordsAreElsewhere(leaving);
  if (areKept) return undefined;
  return leaving === undefined ? <WordsLeave isCertain={areKept === false} /> : <WordsMissing />;
}

/** For an account that isn't open, nobody can tell. */
export function WordsLeave({ isCertain = false }: { isCertain?: boolean }) {
  return (
    <Text as="p">
      {isCertain
        ? "No other device that you use keeps your 12 words. Have them on paper, and type them on the device that you use next: without them, a linked one is cut off from your friends within two months."
        : "Velmura can’t tell right now whether another device keeps your 12 words. Have them on paper, and type them on the device that you use next: without them, a linked one is cut off from your friends within two months."}
    </Text>
  );
}

/** For a device that stays, and doesn't have them. */
export function WordsMissing() {
  return (
    <Text as="p">
      No other device that you use keeps your 12 words. So type them here, under Settings → Account → Recovery
      phrase: without them, this device makes no backups, and is cut off from your friends within two months.
    </Text>
  );
}
