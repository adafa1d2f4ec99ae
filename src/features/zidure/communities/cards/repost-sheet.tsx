import type { PageProps } from "#core/pages.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import type { Membership } from "#records/zidure/communities/membership.ts";
import { useApp } from "#ui/app-scope.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "../../post-cards/sheets/sheets.module.css";
import { isMoving } from "../../service/refusal-texts.ts";

type Choice = "resound" | "undo";

/** Puts a post on the timeline of the user's @handle, or takes it back from there. */
export async function showCommunityResoundSheet(
  here: Place,
  membership: Membership,
  post: CommunityPost,
): Promise<void> {
  // Only the id is handed over; the sheet looks up the rest in the app, so it does not hold a
  // stale copy.
  const props = { post: post.id };
  const choice = await showVelmuraSheet<{ post: string }, Choice>(here, RepostSheet, props, {
    title: "Repost",
    menu: true,
  });
  // A dismissed sheet gives no choice, and the place may have gone while it was open. Nothing has
  // been sent by then, so leaving here changes nothing.
  if (!choice || here.gone) return;
  const { reposts } = here.app.zidure.communities;
  if (choice === "resound")
    tellOutcome(here, await reposts.resoundCommunity(membership, post), "Reposted on your @handle.");
  else tellOutcome(here, await reposts.takeBackCommunityResound(post), "Your repost is taken back.");
}

function RepostSheet({ post, close }: { post: string } & PageProps<Choice>) {
  // Read together and live: if a repost is made or undone elsewhere while the sheet is open, the
  // line offered changes with it.
  const { handle, moving, reposted } = useApp(({ zidure }) => ({
    handle: zidure.profile.myVoice?.handle,
    moving: zidure.profile.voiceMove !== undefined,
    reposted: zidure.reposts.myResoundOf(post) !== undefined,
  }));
  if (handle === undefined)
    return (
      <Text as="p" className={styles.note}>
        {moving ? isMoving : "A repost appears on your @handle. Create your @handle first."}
      </Text>
    );
  return (
    <>
      <Text as="p" className={styles.note} slots={[handle]}>
        {"It appears on your @handle, @{0}. Your name in this community stays unconnected to it."}
      </Text>
      {reposted ? (
        <SheetLine
          icon="repeat"
          label="Take back your repost"
          danger
          testId="cresound-undo"
          onTap={() => close("undo")}
        />
      ) : (
        <SheetLine icon="repeat" label="Repost" testId="cresound-do" onTap={() => close("resound")} />
      )}
    </>
  );
}
