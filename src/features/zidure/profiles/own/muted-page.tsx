/*
 * Gathers what the user has silenced: a count of blocked keys that leads to its own sheet, the
 * muted handles and communities with a button each to unmute them, and a count of muted names. The
 * lists are derived from the app's state by selectors, and the buttons change that state through
 * its own toggles. No copy is kept here, so a row goes once the selector no longer yields it.
 */
import type { ReactNode } from "react";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppData, useAppState } from "#ui/app-scope.tsx";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { VoiceAvatar } from "../../avatars/voice-avatar.tsx";
import { CommunityAvatar } from "../../communities/elements/community-avatar.tsx";
import { V4Hairline } from "../../elements/forms/rules.tsx";
import { V4HomeMark } from "../../elements/pages/home-mark.tsx";
import { showEchoBlockedSheet } from "../../requests/show-blocked.ts";
import styles from "./own.module.css";

/** Whom and what the user doesn't want to read, and the way to take that back. */
export function Muted() {
  const here = usePlace();
  const { communities, v4 } = useAppState().zidure;
  // Both are plain numbers, since the page shows how many there are and not which.
  const { blocked, marks } = useApp(({ zidure }) => ({
    blocked: zidure.inbox.blockedEchoKeys.size,
    marks: zidure.holdings.mutedMarks.value.size,
  }));
  // The muted set holds ids alone, so the name and picture are looked up among the voices the user
  // follows.
  const voices = useAppData(({ zidure }) =>
    Array.from(zidure.v4.mutedHandles, (id) => {
      // Somebody muted but not followed isn't found, and the empty object leaves all three fields
      // undefined. The row then shows the id itself, such as "echo-of-somebody", beside a plain
      // icon instead of an avatar.
      const { avatar, handle, pav } = zidure.follows.attuned.get(id) ?? {};
      return { id, avatar, handle, pav };
    }),
  );
  // Filters and maps in one pass: an empty array adds nothing to the result, an object adds one
  // row. The inner "muted" is the flag of a single membership and hides the outer list of the same
  // name.
  const muted = useAppData(({ zidure }) =>
    [...zidure.communities.memberships.mine.values()].flatMap(({ id, info: { avatar, handle }, muted }) =>
      muted ? { id, avatar, handle } : [],
    ),
  );
  return (
    <PageScaffold appBar={<VelmuraAppBar title="Muted and blocked" home={false} actions={<V4HomeMark />} />}>
      <div className={styles.list} data-testid="v4-muted">
        <button type="button" className={styles.row} onClick={() => void showEchoBlockedSheet(here)}>
          <Icon name="block" />
          <span className={styles.texts}>
            <Text className={styles.name}>Blocked</Text>
            <Text verbatim className={styles.where}>
              {String(blocked)}
            </Text>
          </span>
        </button>
        <V4Hairline />
        <Heading>Muted @handles</Heading>
        {voices.length === 0 && <None />}
        {voices.map(({ avatar, handle, id, pav }) => (
          <MutedRow
            key={id}
            face={
              handle ? (
                <VoiceAvatar avatar={avatar} id={id} pav={pav} size={36} />
              ) : (
                <Icon name="volumeOff" size={24} />
              )
            }
            name={handle ? `@${handle}` : id}
            unmute={() => v4.toggleMuteHandle(id)}
          />
        ))}
        <V4Hairline />
        <Heading>Muted communities</Heading>
        {muted.length === 0 && <None />}
        {muted.map((info) => (
          <MutedRow
            key={info.id}
            face={<CommunityAvatar info={info} size={36} />}
            name={CommunityInfo.display(info)}
            unmute={() => communities.memberships.toggleMuteCommunity(info.id)}
          />
        ))}
        <V4Hairline />
        <Text as="p" className={styles.quiet} slots={[marks]}>
          {"Muted names in communities: {0}"}
        </Text>
      </div>
    </PageScaffold>
  );
}

function Heading({ children }: { children: string }) {
  return (
    <Text as="h2" className={styles.heading}>
      {children}
    </Text>
  );
}

/**
 * Stands under a heading whose list is empty, so that the heading doesn't seem to belong to the
 * next section.
 */
function None() {
  return (
    <Text as="p" className={styles.quiet}>
      None
    </Text>
  );
}

/**
 * Both lists share this row. Its buttons all read "Unmute", so the group around each carries the
 * name, which tells a screen reader whom the button is for.
 */
function MutedRow({ face, name, unmute }: { face: ReactNode; name: string; unmute: () => void }) {
  // The name is passed as the value for {0}, and the phrase given to the translation stays
  // constant.
  const lang = useLang();
  return (
    // biome-ignore lint/a11y/useSemanticElements: it names the button in it, and isn't part of a form
    <div className={styles.muted} role="group" aria-label={lang.tx("{0}", name)}>
      {face}
      <Text verbatim maxLines={1} className={styles.name}>
        {name}
      </Text>
      <TextButton label="Unmute" onPressed={unmute} />
    </div>
  );
}
