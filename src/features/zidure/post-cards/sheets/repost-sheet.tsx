/*
 * Offers what can be done with a post on the user's own handle, and carries out the choice. The
 * sheet only closes with a word for what was tapped; the work happens afterwards in the opener, at
 * the place from which it was opened. Both look at the post behind a repost, so reposting a repost
 * passes on the post it carries.
 */
import type { PageProps } from "#core/pages.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { useApp } from "#ui/app-scope.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { openV4Composer } from "../../composer/open-composer.ts";
import { carriedBy, resoundTargetOf } from "../../posts/carried.ts";
import { showVoiceEditSheet } from "../../profiles/editor/open-editor.ts";
import { isMoving } from "../../service/refusal-texts.ts";
import styles from "./sheets.module.css";

/**
 * "voice" is offered only without a handle, the others only with one; "resound" and "undo" exclude
 * each other.
 */
type Choice = "voice" | "resound" | "undo" | "quote";

/** Reposts a post, takes that back, or quotes it. A repost stands for the post that it reposts. */
export async function showResoundSheet(here: Place, card: WaveCard): Promise<void> {
  const target = carriedBy(card);
  const { reposts } = here.app.zidure;
  // The sheet needs just this key, the one under which PostFacts also looks up the user's repost.
  const props = { post: resoundTargetOf(target.post) };
  const choice = await showVelmuraSheet<{ post: string }, Choice>(here, RepostSheet, props, {
    title: "Repost",
    menu: true,
  });
  // The sheet was dismissed, or the place went away while it was open; either way nothing is done.
  if (!choice || here.gone) return;
  // Ends with the editor. The repost is not taken up again afterwards, so the user opens this
  // sheet anew.
  if (choice === "voice") await showVoiceEditSheet(here);
  if (choice === "resound")
    tellOutcome(here, await reposts.resoundPublic(target), "Reposted on your @handle.");
  if (choice === "quote") await openV4Composer(here, { quote: target });
  if (choice === "undo")
    tellOutcome(here, await reposts.takeBackResound(target), "Your repost is taken back.");
}

function RepostSheet({ post, close }: { post: string } & PageProps<Choice>) {
  // Read from the app's state and not passed in, so the lines follow the handle and the repost as
  // the app knows them.
  const { handle, moving, reposted } = useApp(({ zidure: { profile, reposts } }) => ({
    handle: profile.myVoice?.handle,
    moving: profile.voiceMove !== undefined,
    reposted: reposts.myResoundOf(post) !== undefined,
  }));
  // While a voice is moving there is only the note, with no line for creating a handle.
  if (!handle)
    return (
      <>
        <Text as="p" className={styles.note}>
          {moving ? isMoving : "A repost or a quote appears on your @handle. Create your @handle first."}
        </Text>
        {!moving && (
          <SheetLine
            icon="recordVoiceOver"
            label="Create your @handle"
            testId="resound-create-voice"
            onTap={() => close("voice")}
          />
        )}
      </>
    );
  return (
    <>
      <Text as="p" className={styles.note} slots={[handle]}>
        {"It appears on your @handle, @{0}. Your wave-marks stay unconnected to it."}
      </Text>
      {reposted ? (
        <SheetLine
          icon="undo"
          label="Take back your repost"
          danger
          testId="resound-undo"
          onTap={() => close("undo")}
        />
      ) : (
        <SheetLine icon="repeat" label="Repost" testId="resound-do" onTap={() => close("resound")} />
      )}
      <SheetLine icon="formatQuote" label="Quote" testId="resound-quote" onTap={() => close("quote")} />
    </>
  );
}
