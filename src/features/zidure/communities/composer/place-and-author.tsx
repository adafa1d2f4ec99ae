/*
 * Draws the two choices that stand beside the words of a community post: where it goes, and under
 * which name it is read. Neither part keeps a state of its own. Both read the draft through
 * `useDraft`, look up the membership of its community, and hand each change back to the draft,
 * which then has them drawn again. So a community picked in the first also changes what the second
 * says.
 */
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraSelect } from "#ui/elements/choosers/select.tsx";
import type { Words } from "#ui/language/lang.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useDraft } from "../../composer/use-draft.ts";
import { V4Split } from "../../elements/forms/choosers.tsx";
import styles from "./community-composer.module.css";
import type { CommunityDraft } from "./community-draft.ts";
import { v4PostPlaces } from "./post-places.ts";

/** Where the post goes. */
export function PostPlace({ draft }: { draft: CommunityDraft }) {
  const here = usePlace();
  const community = useDraft(draft, ({ community }) => community);
  const info = useApp(({ zidure }) => zidure.communities.memberships.mine.get(community)?.info);
  const places = useApp((app) => v4PostPlaces(app).map(({ id }) => id));
  const { mine } = here.app.zidure.communities.memberships;

  // An empty id means that none is chosen yet. A handle "tide" with the title "Tide pools" gives
  // ":::tide · Tide pools".
  function labelOf(id: string): Words {
    const { handle = "", title = "" } = mine.get(id)?.info ?? {};
    return id ? ["{0} · {1}", `:::${handle}`, title] : "Select Community";
  }

  // Comes before the look at `places`, so a locked draft never offers a choice. It shows nothing
  // while the user has no membership there.
  if (draft.options.isLocked)
    return (
      info && (
        <Text verbatim className={styles.place} data-testid="v4-cpost-in">
          {CommunityInfo.display(info)}
        </Text>
      )
    );
  if (places.length === 0)
    return (
      <Text as="p" className={styles.hint} data-testid="v4-cpost-none">
        You are not in an open community yet. Find one with Search, or start one from your profile.
      </Text>
    );
  return (
    <VelmuraSelect
      name="Community"
      value={community}
      options={places}
      labelOf={labelOf}
      onChanged={(community) => draft.choose({ community })}
      testId="v4-cpost-place"
    />
  );
}

/** Whom the members read it from. */
export function PostAs({ draft }: { draft: CommunityDraft }) {
  const { asVoice, community } = useDraft(draft, ({ asVoice, community }) => ({ asVoice, community }));
  const named = useApp(({ zidure }) => zidure.communities.memberships.mine.get(community)?.named);
  const handle = useApp(({ zidure }) => zidure.profile.myVoice?.handle ?? "handle");
  // Choosing the handle may first lead to making one. If none is made, `asVoice` stays false and
  // the switch stays on the left.
  const choose = useAction((voice: boolean) => draft.postAs(voice));
  return (
    <div className={styles.author}>
      <V4Split right={["@{0}", handle]} isRight={asVoice} onChange={choose.run} />
      <Text as="p" className={styles.hint} slots={[`@${named}`]}>
        {asVoice
          ? "The members see your @handle. Velmura's servers never learn which @handle posts here."
          : named
            ? "The members know that this name is {0}."
            : "The members see a name that exists only in this community and leads nowhere."}
      </Text>
    </div>
  );
}
