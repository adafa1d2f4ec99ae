/*
 * Draws the two kinds of community rows: one for the user's own list, made from a membership, and
 * one for any list, made from the community's info alone. Both open the community through the
 * app's ways, and take the tab index from the list around them. The second kind asks the live
 * memberships whether to show a mark or the pill for joining.
 */
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import { useApp } from "#ui/app-scope.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { compactCount } from "../../elements/posts/compact-count.ts";
import { CommunityAvatar } from "../elements/community-avatar.tsx";
import { V4JoinPill } from "../elements/join-pill.tsx";
import { v4OpenWord } from "../elements/open-word.ts";
import { membersOf } from "../page/wording.ts";
import styles from "./lists.module.css";

/** One of the user's communities. */
export function V4JoinedRow({ membership, tabIndex }: { membership: Membership; tabIndex?: number }) {
  const here = usePlace();
  const lang = useLang();
  const { id, info } = membership;
  // The exact number chooses between one and many, and only the wording for many shows the compact
  // count.
  const count = lang.plural(info.members, "1 member", `${compactCount(info.members)} members`);
  const listing = CommunityInfo.isHidden(info) ? lang.tx("Exclusive") : v4OpenWord(lang);
  return (
    <button
      type="button"
      className={styles.row}
      tabIndex={tabIndex}
      data-testid={`v4-joined-${id}`}
      onClick={() => void here.app.zidure.ways.openCommunity(here, id)}
    >
      <CommunityAvatar info={info} size={44} />
      <span className={styles.texts}>
        <Text verbatim maxLines={1} className={styles.title}>
          {info.title}
        </Text>
        <Text verbatim maxLines={1} className={styles.handle}>
          {CommunityInfo.display(info)}
        </Text>
        <Text verbatim maxLines={1} className={styles.quiet}>
          {`${listing} · ${count}`}
        </Text>
      </span>
      {Membership.isStaff(membership) && (
        <Text className={styles.tag} data-testid={`v4-joined-conducting-${id}`}>
          Conducting
        </Text>
      )}
    </button>
  );
}

/** Any community, with the way in. */
export function V4CommunityRow({ info, tabIndex }: { info: CommunityInfo; tabIndex?: number }) {
  const here = usePlace();
  const lang = useLang();
  // The info describes the community and says nothing of the user, so their standing is looked up
  // in the memberships.
  const isMember = useApp(({ zidure }) => {
    const mine = zidure.communities.memberships.mine.get(info.id);
    // Having a record isn't enough, since a request that still waits to be answered has one too.
    // Such a community keeps its join pill.
    return mine !== undefined && Membership.isActive(mine);
  });
  // The 18+ mark is a third part only for adult communities, so the join below leaves no dot
  // hanging after the other two.
  const about = [CommunityInfo.display(info), membersOf(lang, info), ...(info.adult ? ["18+"] : [])];
  // The pill stands beside the button and not within it, so that a press on the pill doesn't open
  // the community as well.
  return (
    <div className={styles.line} data-testid={`v4-community-${info.id}`}>
      <button
        type="button"
        className={styles.row}
        tabIndex={tabIndex}
        onClick={() => void here.app.zidure.ways.openCommunity(here, info.id, { info })}
      >
        <CommunityAvatar info={info} size={44} />
        <span className={styles.texts}>
          <Text verbatim maxLines={1} className={styles.title}>
            {info.title}
          </Text>
          <Text verbatim maxLines={1} className={styles.quiet}>
            {about.join(" · ")}
          </Text>
        </span>
      </button>
      {isMember ? (
        <Text className={styles.joined} data-testid={`v4-community-joined-${info.id}`}>
          Joined
        </Text>
      ) : (
        <V4JoinPill info={info} />
      )}
    </div>
  );
}
