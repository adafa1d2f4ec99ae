import type { PageProps } from "#core/pages.ts";
import type { Unposted } from "#records/zidure/unposted.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { thinkTwice } from "#ui/over/dialogs/think-twice.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { showCreateHandle } from "../../profiles/handle/show-create-handle.ts";
import { useShortPost } from "../../thread/use-short-post.ts";
import type { Flash } from "../flash-records.ts";
import styles from "./flash-viewer.module.css";

const longestReply = 500;

/** Lets the user answer a Vazad under their @handle. Words that weren't posted come back to be changed or sent again. */
export async function replyToFlash(here: Place, { id, voice }: Flash): Promise<void> {
  const { front, posting } = here.app.zidure;
  // Built from the Vazad's id, so that each Vazad has its own waiting words. The sheet and all
  // three notes to front.unposted must use this same name.
  const name = `vazad/${id}`;
  if (!(await showCreateHandle(here))) return;
  while (!here.gone) {
    const title = ["Reply to @{0}", voice.handle] as const;
    const written = await showVelmuraSheet<AskProps, Unposted>(here, AskReply, { name }, { title });
    const words = written?.words.trim();
    // A dismissed sheet, or words that are nothing but spaces, end the attempt without posting.
    if (!written || !words || here.gone) return;
    // A "no" here leads back to the sheet. If the place is gone, the same continue ends the loop
    // through its condition.
    if (!(await thinkTwice(here, words, "echo_post")) || here.gone) continue;
    // The trimmed words are posted, while front.unposted gets the written record as the sheet gave
    // it.
    const refusal = await posting.postPublic(voice.id, words, { parent: id, asVoice: true });
    if (refusal) {
      // No return follows, so the loop opens the sheet again with the refused words.
      front.unposted.refused(name, written);
      showVelmuraSnack(here, refusal, { kind: "error" });
    } else {
      front.unposted.posted(name, written);
      front.unposted.left(name);
      // The reply is already posted at this point; a place that has gone merely misses the notice.
      if (!here.gone) showVelmuraSnack(here, ["Reply sent to @{0}", voice.handle], { kind: "success" });
      return;
    }
  }
}

interface AskProps {
  /** The name by which its words wait for the user. */
  name: string;
}

/** Gives what is to be sent. */
function AskReply({ close, name }: AskProps & PageProps<Unposted>) {
  // Send closes the sheet with what is written at that moment. Empty words aren't held back here,
  // since replyToFlash checks for them.
  const { field, written } = useShortPost(name, longestReply);
  return (
    <div className={styles.asking}>
      <TextField
        name="Your reply"
        hint="Your reply"
        {...field}
        maxLines={4}
        capitalization="sentences"
        autofocus
        testId="v4-flash-reply-text"
      />
      <Text as="p">It is posted under the Vazad as your @handle.</Text>
      <VelmuraButtonBar fullWidth>
        <VelmuraButton label="Send" testId="v4-flash-reply-send" onPressed={() => close(written)} />
      </VelmuraButtonBar>
    </div>
  );
}
