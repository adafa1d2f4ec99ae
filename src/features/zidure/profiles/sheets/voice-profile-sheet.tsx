/*
 * Shows one voice's profile in a sheet: its head, the buttons a visitor or the owner may press,
 * and its posts as rows or as a picture grid. Until the voice is loaded, the head is drawn from
 * the seed the caller passed, while reporting, follow counts and buttons wait for the loaded
 * voice. Opening and liking a post both run through one wrapper, which marks the card as busy and
 * shows a refusal as a notice. The buttons read the follow and request state from the app
 * themselves, so they change without the sheet being told.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { TextButton, VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SheetCloseButton } from "#ui/over/sheets/corner-close.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { VoiceAvatar } from "../../avatars/voice-avatar.tsx";
import { V4FilterCapsule } from "../../elements/forms/choosers.tsx";
import type { KnownVoice } from "../../front/ways.ts";
import { openPublicPost } from "../../post-cards/open-post.ts";
import { showV4ReportSheet } from "../../post-cards/sheets/report-sheet.tsx";
import { WaveTile } from "../../post-cards/wave-tile.tsx";
import { showVoiceMessageSheet } from "../../requests/asking/open-voice-message.ts";
import { showVoiceEditSheet } from "../editor/open-editor.ts";
import { V4FollowCounts } from "../following/follow-counts.tsx";
import { useVoice } from "../pages/use-voice.ts";
import { takesRequests, useMessage } from "../pages/visitor-buttons.tsx";
import { EchoPictureGrid } from "./picture-grid.tsx";
import styles from "./sheets.module.css";

/**
 * Defined outside the component, so the list gets the same function on each render.
 */
const keyOf = ({ post }: WaveCard) => post.id;

/** Somebody's @handle above a chat: who they are, and what they have posted. */
export function VoiceProfileSheet({ handle, ...known }: { handle: string } & KnownVoice & PageProps) {
  // The whole of the known props still goes to useVoice. Only these two are also needed here: met
  // for the message sheet, seed for the first drawing of the head.
  const { met, seed } = known;
  const here = usePlace();
  const { likes } = useAppState().zidure;
  const { loaded, more } = useVoice(handle, known);
  const [showsPictures, setShowsPictures] = useState(false);
  // Holds one post id and not a set, so at most one row is drawn as busy. It is undefined while
  // nothing runs.
  const [opening, setOpening] = useState<string>();
  const { cards, error, loading, next, voice } = loaded;
  // The loaded voice wins over the seed. Both can be undefined at first, hence the optional reads
  // below.
  const shown = voice ?? seed;
  // This is false also while the voice is still loading, so what is meant for visitors has to test
  // for voice as well as for !mine.
  const mine = useApp(({ zidure }) => voice !== undefined && zidure.profile.isOwnVoice(voice));
  // A title of blanks alone becomes an empty string here, and the heading is then left out.
  const title = shown?.title.trim();
  const name = `@${shown?.handle ?? handle}`;

  // The work resolves to a string when it was refused, and that text is shown. Any other result
  // counts as done and stays silent. The sheet can be closed during the wait, so here.gone is
  // checked before state is set or a notice is shown.
  async function withBusy(card: WaveCard, work: () => Promise<unknown>): Promise<void> {
    setOpening(card.post.id);
    const refusal = await work();
    if (here.gone) return;
    setOpening(undefined);
    if (typeof refusal === "string") tellOutcome(here, refusal);
  }
  // The echo's id comes from the card itself and not from the profile on show.
  const open = useAction((card: WaveCard) =>
    withBusy(card, () => openPublicPost(here, card.echo.id, card.post.id)),
  );
  // Another post is liked also while the service hears of the first.
  const like = (card: WaveCard) => attempt(here, () => withBusy(card, () => likes.amplifyWave(card)));

  // With no cards there are three cases: a ring while loading, the alert alone after an error, and
  // "No posts yet." otherwise. Once there are cards, they stay in place during further loading,
  // and the "Show more" button shows the wait instead. That button needs a next page, so it goes
  // away at the end of the list.
  return (
    <div className={styles.sheet} data-scrolls data-testid="voice-profile">
      <div className={styles.top}>
        {voice && !mine && (
          <IconButton
            icon="flagOutlined"
            label={here.app.program.lang.tx("Report {0}", name)}
            data-testid="voice-report"
            onClick={() =>
              void showV4ReportSheet(here, voice.id, undefined, {
                title: here.app.program.lang.tx("Report {0}", name),
              })
            }
          />
        )}
        <SheetCloseButton />
      </div>
      <header className={styles.head}>
        <VoiceAvatar pav={shown?.pav} id={shown?.id} avatar={shown?.avatar} size={96} />
        {title && (
          <Text verbatim as="h2">
            {title}
          </Text>
        )}
        <Text verbatim className={styles.handle} data-testid="voice-profile-handle">
          {name}
        </Text>
        {voice?.blurb && (
          <Text verbatim as="p" className={styles.quiet}>
            {voice.blurb}
          </Text>
        )}
        {voice && <V4FollowCounts voice={voice} mine={mine} />}
      </header>
      {voice && <Buttons voice={voice} mine={mine} met={met} />}
      <div className={styles.views}>
        <V4FilterCapsule
          label="Posts"
          selected={!showsPictures}
          onTap={() => setShowsPictures(false)}
          testId="voice-view-posts"
        />
        <V4FilterCapsule
          label="Pictures"
          selected={showsPictures}
          onTap={() => setShowsPictures(true)}
          testId="voice-view-pictures"
        />
      </div>
      {error && (
        <Text as="p" role="alert" className={styles.error} data-testid="voice-profile-error">
          {error}
        </Text>
      )}
      {cards.length === 0 ? (
        <div className={styles.none}>
          {loading ? (
            <ProgressRing size={22} stroke={2} label="Loading…" />
          ) : (
            !error && <Text>No posts yet.</Text>
          )}
        </div>
      ) : showsPictures ? (
        <EchoPictureGrid cards={cards} onOpen={open.run} />
      ) : (
        <RowsInSight name="Posts" items={cards} keyOf={keyOf}>
          {(card) => (
            <WaveTile
              card={card}
              busy={card.post.id === opening}
              onOpen={() => open.run(card)}
              onLike={() => like(card)}
            />
          )}
        </RowsInSight>
      )}
      {next !== undefined && cards.length > 0 && (
        <div className={styles.more}>
          <TextButton label="Show more" busy={loading} onPressed={more} testId="voice-more" />
        </div>
      )}
    </div>
  );
}

interface ButtonsProps {
  voice: PublicEcho;
  mine: boolean;
  /**
   * Handed on to the message sheet as it is. It may be undefined, but the caller has to pass it.
   */
  met: string | undefined;
}

/**
 * A component of its own because its hooks need a loaded voice: the sheet draws it only once there
 * is one. The owner gets "Edit" alone. Others get either "Follow" or the pair "Following" and
 * "Unfollow", and a message button if they may write.
 */
function Buttons({ voice, mine, met }: ButtonsProps) {
  const here = usePlace();
  const { follows } = useAppState().zidure;
  // A chat that exists already keeps the message button there, even when the voice takes no
  // requests.
  const { followed, mayWrite } = useApp(({ zidure }) => ({
    followed: zidure.follows.isFollowed(voice.id),
    mayWrite: takesRequests(voice) || zidure.sentRequests.chatWith(voice) !== undefined,
  }));
  // Undefined when there is nothing to press. The button then reads "Requested" and has no
  // handler.
  const message = useMessage(voice, () => showVoiceMessageSheet(here, voice, met));
  const name = PublicEcho.display(voice);
  // An empty refusal means that the follow worked, and the notice then names the voice. A refusal
  // is shown in any case.
  const follow = useAction(async () => {
    const refusal = await follows.attunePublic(voice);
    // Unless "Unfollow" was pressed meanwhile.
    if (refusal || follows.isFollowed(voice.id)) tellOutcome(here, refusal, ["Following {0}", name]);
  });
  const unfollow = useAction(async () => {
    // The first item of each array is the text, and those after it fill {0} and {1}.
    const sure = await velmuraConfirm(here, {
      icon: "volumeOff",
      title: ["Unfollow {0}?", name],
      body: [
        "You leave {0}'s followers and this {1} stops fetching it. Nobody is told. Follow again any time.",
        name,
        [here.app.program.platform.device.word],
      ],
      confirmLabel: "Unfollow",
    });
    // Without a yes the follow stays as it was.
    if (sure) await follows.fadePublic(voice.id);
  });
  // "Following" has no onPressed, as it only shows the state. Undoing it is left to the button
  // beside it.
  return (
    <VelmuraButtonBar>
      {mine && (
        <VelmuraButton
          label="Edit"
          icon="edit"
          kind="secondary"
          onPressed={() => void showVoiceEditSheet(here)}
          testId="voice-edit"
        />
      )}
      {!mine && followed && (
        <VelmuraButton label="Following" icon="check" kind="secondary" testId="voice-following" />
      )}
      {!mine && followed && (
        <VelmuraButton
          label="Unfollow"
          icon="personRemove"
          kind="secondary"
          busy={unfollow.busy}
          onPressed={unfollow.run}
          testId="voice-unfollow"
        />
      )}
      {!mine && !followed && (
        <VelmuraButton
          label="Follow"
          icon="graphicEq"
          busy={follow.busy}
          onPressed={follow.run}
          testId="voice-follow"
        />
      )}
      {!mine && mayWrite && (
        <VelmuraButton
          label={message ? "Message" : "Requested"}
          icon="mailOutline"
          kind="secondary"
          onPressed={message}
          testId={message ? "voice-message" : "voice-requested"}
        />
      )}
    </VelmuraButtonBar>
  );
}
