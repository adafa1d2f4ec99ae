import type { Words } from "#ui/language/lang.ts";
import type { Place } from "#ui/over/place.ts";
import { askWords } from "../words/boxes/ask-words.tsx";

/** Takes a device along that was left behind when the account moved. Gives why it didn't work. */
export async function runEnterWordsFlow(here: Place): Promise<Words | undefined> {
  const typed = await askWords(here, "Your new recovery words", {
    note: "Enter the 12 words that your account moved to. This device then takes the new keys, and sends them to your other devices.",
    hint: "Your new 12 words",
    lines: 3,
    enter: "Take the new keys",
  });
  return typed && !here.gone ? here.app.newWords.enterNewWords(typed) : undefined;
}
