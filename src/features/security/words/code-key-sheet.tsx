/*
 * Asks for the key words of one recovery code in a modal. The code is reduced to its fingerprint,
 * which the sheet shows so that the user can find the matching words. While they type or paste,
 * the text is split again on each render to count the words and name wrong ones, and Unlock closes
 * the modal with the text as it was typed.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { recoveryQr } from "#crypto/identity/recovery-qr.ts";
import { bip39Words } from "#crypto/identity/recovery-words.ts";
import { TextButton, VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import type { Words } from "#ui/language/lang.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { MiniAction } from "../onboarding/mini-action.tsx";
import { wordsIn } from "./boxes/phrase-boxes.ts";
import styles from "./code-key-sheet.module.css";

/** Asks for the words that open this recovery code. Nothing when none were typed. */
export async function askCodeKey(here: Place, code: string): Promise<string | undefined> {
  // The sheet gets the fingerprint alone, not the code itself.
  const mark = recoveryQr.fingerprint(code);
  const typed = await showVelmuraModal<{ mark: string }, string>(here, CodeKey, { mark });
  // Cancel closes without a value, and that ends as undefined, like blank text.
  return typed?.trim() || undefined;
}

function CodeKey({ mark, close }: { mark: string } & PageProps<string>) {
  const { desk } = usePlace().app.program.platform;
  const [text, setText] = useState("");
  // Pasted text replaces what is there, but a blank clipboard leaves it as it was.
  const paste = useAction(async () => setText((await desk.paste()).trim() || text));
  // Split as for the recovery phrase, so numbers and commas between words don't add to the count.
  // The count and the complaint only inform: Unlock is open from the first word on.
  const words = wordsIn(text);
  const wrong = wrongWords(words);
  return (
    <div className={styles.sheet}>
      <IconOrb name="key" size={56} />
      <Text as="h2">Your code key</Text>
      <Text as="p" slots={[mark]}>
        {"Opening code {0}"}
      </Text>
      <Text as="p" slots={[mark]}>
        {
          "The seven words Velmura gave you when you made THIS code — not your twelve recovery words. If you have made more than one code, use the words from the sheet marked {0}."
        }
      </Text>
      <TextField
        name="Your code key"
        value={text}
        onChange={setText}
        hint="seven words, in order"
        minLines={2}
        maxLines={3}
        autofocus
        plain
      />
      <div className={styles.count}>
        <Text>{`${words.length} of 7 words`}</Text>
        <MiniAction icon="contentPaste" label="Paste" onTap={paste.run} />
        <MiniAction icon="backspace" label="Clear" onTap={() => setText("")} />
      </div>
      <Text {...worded(wrong ?? "")} as="p" role="status" className={styles.wrong} />
      <VelmuraButtonBar>
        <VelmuraButton label="Unlock" onPressed={words.length > 0 ? () => close(text) : undefined} />
        <TextButton label="Cancel" onPressed={() => close()} />
      </VelmuraButtonBar>
    </div>
  );
}

/**
 * Several wrong words are just counted, while a single one is named, through a slot that keeps it
 * apart from the sentence around it.
 */
function wrongWords(words: readonly string[]): Words | undefined {
  const wrong = words.filter((word) => !bip39Words.isWord(word));
  if (wrong.length > 1) return `${wrong.length} of these are not recovery words`;
  // With no wrong word, wrong[0] is undefined, and so is the result.
  return wrong[0] && ["“{0}” is not a recovery word", wrong[0]];
}
