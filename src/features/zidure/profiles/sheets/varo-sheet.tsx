/*
 * Draws the sheet that tells what a Varo is, and lets the user act on it. VaroSheet finds the Varo
 * by chat or by id, and About draws the head and hands the same Varo to Facts, Mine and Buttons.
 * Each of these works out the common look for itself from the app's state, then branches on the
 * kind where the two differ. Changes are left to pickTopics, pickPicture and chooseMyEchoMark,
 * which ask, send and tell the outcome themselves.
 */
import { minute } from "#core/durations.ts";
import type { PageProps } from "#core/pages.ts";
import { isMember } from "#records/group.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { TextButton, VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { SurfaceCard } from "#ui/elements/cards.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { verbatim, type Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { formatTime } from "#ui/language/time-labels.ts";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SheetCloseButton } from "#ui/over/sheets/corner-close.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useRead } from "#ui/use-read.ts";
import { EchoAvatar } from "../../avatars/echo-avatar.tsx";
import { EchoBadge } from "../../avatars/echo-badge.tsx";
import { VaroAvatar } from "../../avatars/varo-avatar.tsx";
import { WaveMark } from "../../avatars/wave-mark.tsx";
import { TopicChips } from "../../elements/topics/topic-chips.tsx";
import { shareEchoKey } from "../../private-varos/share-key.ts";
import { useVaro } from "../../private-varos/use-varo.ts";
import { shareVaro } from "../../public-varos/share-varo.ts";
import { chooseMyEchoMark } from "./my-mark.tsx";
import styles from "./sheets.module.css";
import { pickPicture, pickTopics, type Varo } from "./varo-changes.tsx";
import {
  ageOf,
  privateLook,
  privateStats,
  publicLook,
  publicStats,
  reviewLabel,
  type VaroStats,
} from "./varo-facts.ts";

/**
 * One of the two is expected. If both lead to a Varo, the private one is shown.
 */
interface VaroSheetProps {
  /** The chat of a private Varo. */
  chat?: string;
  /** The id of a public one. */
  echo?: string;
}

/** What a Varo is, and how the user stands in it. */
export function VaroSheet({ chat = "", echo: id = "" }: VaroSheetProps & PageProps) {
  // Both lookups run on each render whichever id was given, since hooks may not be called
  // conditionally; the one without an id is simply given an empty one.
  const conversation = useVaro(chat);
  const { echo } = useApp(({ zidure }) => {
    // A followed Varo is taken first. Otherwise the directory is searched from its end, so of
    // several entries with the same id the last one counts.
    const echo =
      zidure.follows.attuned.get(id) ?? zidure.directory.echoDirectory.findLast((one) => one.id === id);
    // The contents go along as text so that the selected result differs when a field changes
    // inside the same object. Only echo is read from it; without the text, such a change could not
    // be seen by comparing the object alone.
    return { echo, shown: echo && JSON.stringify(PublicEcho.toJson(echo)) };
  });
  // Stays undefined when neither lookup finds anything, and the sheet then says so instead of
  // drawing an empty Varo.
  const varo: Varo | undefined = conversation ? { chat: conversation } : echo && { echo };
  return (
    <div className={styles.sheet} data-scrolls data-testid="varo-sheet">
      <div className={styles.top}>
        <SheetCloseButton />
      </div>
      {varo ? (
        <About varo={varo} />
      ) : (
        <Text as="p" className={styles.none}>
          This is no longer on this device.
        </Text>
      )}
    </div>
  );
}

/**
 * The conductor and everyone else see different heads. A conductor gets a camera button while the
 * Varo is open, and topics that can be tapped; others see the topics as plain chips, or a line
 * saying none are set.
 */
function About({ varo }: { varo: Varo }) {
  const app = useAppState();
  const here = usePlace();
  // Decides which side of the Varo type is in hand; TypeScript narrows varo through this constant
  // in the branches below.
  const isPrivate = "chat" in varo;
  const look = isPrivate ? privateLook(app, varo.chat) : publicLook(app, varo.echo);
  const { blurb, conducts, ended, name, title, topics } = look;
  // Its busy flag marks the camera button as disabled for assistive technology while a picture is
  // being chosen and sent.
  const picture = useAction(() => pickPicture(here, varo));
  // The present topics are passed along, so the picker opens with them already chosen.
  const choose = useAction(() => pickTopics(here, varo, topics));
  return (
    <>
      <header className={styles.head}>
        <span className={styles.face}>
          {isPrivate ? (
            <VaroAvatar group={varo.chat.group} size={96} />
          ) : (
            <EchoAvatar echo={varo.echo} size={96} />
          )}
          {conducts && !ended && (
            <TipButton
              className={styles.camera}
              label="Picture"
              aria-disabled={picture.busy}
              data-testid="varo-picture"
              onClick={() => picture.run()}
            >
              <Icon name="photoCamera" size={18} />
            </TipButton>
          )}
        </span>
        <h2>
          <Text verbatim>{name}</Text>
          <Icon name={isPrivate ? "lock" : "public"} size={16} />
        </h2>
        <Text verbatim className={styles.handle}>
          {title}
        </Text>
        {blurb && (
          <Text verbatim as="p" className={styles.quiet}>
            {blurb}
          </Text>
        )}
        {topics.length > 0 && conducts && (
          <button
            type="button"
            className={styles.topics}
            data-testid="varo-topics"
            onClick={() => choose.run()}
          >
            <TopicChips codes={topics} size={20} labels />
          </button>
        )}
        {topics.length > 0 && !conducts && <TopicChips codes={topics} size={20} labels />}
        {topics.length === 0 &&
          (conducts ? (
            <TextButton label="Set topics" onPressed={choose.run} testId="varo-topics" />
          ) : (
            <Text className={styles.quiet}>No topics set</Text>
          ))}
      </header>
      <Facts varo={varo} />
      <Mine varo={varo} />
      <Buttons varo={varo} />
    </>
  );
}

/**
 * Shows the counts in a card and the plain facts below it. The counts of a private Varo come from
 * an asynchronous read, those of a public one straight from memory, and both end up in the same
 * VaroStats.
 */
function Facts({ varo }: { varo: Varo }) {
  const app = useAppState();
  const lang = useLang();
  const isPrivate = "chat" in varo;
  const chat = isPrivate ? varo.chat.contact.id : undefined;
  // The conversation's rev is part of the read's dependencies, so when it moves on the counts are
  // read again. A public Varo needs no read, hence the fixed 0.
  const version = isPrivate ? varo.chat.rev : 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the counts change with the chat
  const { value: kept } = useRead(
    async () => (chat === undefined ? undefined : privateStats(app, chat)),
    [app, chat, version],
  );
  const { ended, moderates, reach } = isPrivate ? privateLook(app, varo.chat) : publicLook(app, varo.echo);
  // While a private read has given nothing yet, zeros fill the card and the times stay undefined,
  // so the sheet shows "—" and "none yet" until the real values come in.
  const { first, last, likes, posts, replies, today }: VaroStats = (isPrivate
    ? kept
    : publicStats(app, varo.echo)) ?? {
    likes: 0,
    posts: 0,
    replies: 0,
    today: 0,
    first: undefined,
    last: undefined,
  };
  // Rounded down to the whole minute, so the selected value stays the same within a minute instead
  // of differing at each look at the clock. A Varo begun in this very minute can then lie slightly
  // after now, which ageOf tells as "just now".
  const now = useApp(({ clock }) => Math.floor(clock.now() / minute) * minute);
  // The label doubles as the React key in the list below, so no two entries may share one. The
  // reach of a private Varo is its number of members; a public one shows the figure its record
  // carries.
  const counts: readonly (readonly [string, string])[] = [
    [String(posts), "Posts"],
    [String(replies), "Replies"],
    [String(likes), "Likes"],
    [String(reach), isPrivate ? "members" : "followers · yday"],
    [`+${today}`, "today"],
  ];
  return (
    <>
      <SurfaceCard inset={14} testId="varo-stats">
        <div className={styles.stats}>
          {counts.map(([count, label]) => (
            <span key={label} className={styles.stat}>
              <Text verbatim as="strong">
                {count}
              </Text>
              <Text>{label}</Text>
            </span>
          ))}
        </div>
      </SurfaceCard>
      <div className={styles.facts}>
        <Fact icon="cake" label="Started" value={ageOf(first, now)} />
        <Fact
          icon="schedule"
          label="Last post"
          value={last === undefined ? "none yet" : verbatim(formatTime(last, now, lang))}
        />
        <Fact
          icon={isPrivate ? "lock" : "public"}
          label="Kind"
          value={
            isPrivate
              ? "Private — sealed to its members; the invite key lets you in"
              : "Public — readable by anyone, including us; who is never stored"
          }
        />
        <Fact
          icon={ended ? "cancel" : "playCircle"}
          label="State"
          value={ended ? "Closed — read-only" : "Open"}
        />
        {!isPrivate && <Fact icon="factCheck" label="Review" value={reviewLabel(varo.echo.review)} />}
        {!isPrivate && moderates && varo.echo.pending > 0 && (
          <Fact icon="moveToInbox" label="Waiting for review" value={verbatim(varo.echo.pending)} />
        )}
      </div>
    </>
  );
}

/**
 * The value may be a plain phrase, a phrase with values to fill in, or verbatim text; worded turns
 * each into props for Text.
 */
function Fact({ icon, label, value }: { icon: IconName; label: string; value: Words }) {
  return (
    <div className={styles.fact}>
      <Icon name={icon} size={18} />
      <Text className={styles.label}>{label}</Text>
      <Text {...worded(value)} className={styles.value} />
    </div>
  );
}

/** The user's mark there, and what it counts for. */
function Mine({ varo }: { varo: Varo }) {
  // The private and the public kind share the first row, with the tag and the role. The second
  // row, with the reputation and the Mark button, needs a public Varo in which the user has a tag.
  const app = useAppState();
  const here = usePlace();
  const lang = useLang();
  const echo = "echo" in varo ? varo.echo : undefined;
  // An admin of a private Varo both conducts and moderates, so the role there reads "Conductor".
  // The word "moderator" appears for someone who moderates a public Varo without conducting it.
  const { conducts, moderates, myTag } =
    "chat" in varo ? privateLook(app, varo.chat) : publicLook(app, varo.echo);
  // Just the photo's pph is selected here, as a sign that there is a photo and which one; the full
  // record is looked up again where WaveMark is drawn.
  const { photo, standing } = useApp(({ zidure }) => ({
    standing: zidure.standings.myStandings.get(echo?.id ?? ""),
    photo: echo && zidure.appearance.myPnPhotoIn(echo.id)?.pph,
  }));
  // Stays undefined until a standing is known, and the row then says that the reputation is still
  // being read. Each count has its own singular, chosen at exactly 1, so 0 takes the plural.
  const counts = standing && [
    lang.tx(standing.posts === 1 ? "1 live post" : "{0} live posts", standing.posts),
    lang.tx(standing.amps === 1 ? "1 like received" : "{0} likes received", standing.amps),
    lang.tx(standing.reverbs === 1 ? "1 reply" : "{0} replies", standing.reverbs),
  ];
  // The hint is added only for somebody who has a standing but no badge. With 2 posts, 1 like and
  // no replies, the English line reads "2 live posts · 1 like received · 0 replies — Bronze at
  // three live posts".
  const outlook = standing && !standing.badge ? ` — ${lang.tx("Bronze at three live posts")}` : "";
  return (
    <div className={styles.facts}>
      <div className={styles.fact}>
        <Icon name="fingerprint" size={18} />
        <Text className={styles.label}>Your wave-mark here</Text>
        {myTag && (
          <WaveMark
            mark={myTag}
            size={22}
            letters
            pav={standing?.avatar}
            badge={standing?.badge}
            photo={photo && echo ? app.zidure.appearance.myPnPhotoIn(echo.id) : undefined}
          />
        )}
        {moderates && <Text className={styles.role}>{conducts ? "Conductor" : "moderator"}</Text>}
      </div>
      {echo && myTag && (
        <div className={styles.fact}>
          <EchoBadge kind={standing?.badge} size={14} />
          {counts ? (
            <Text verbatim className={styles.label} style={{ flex: 1 }}>
              {counts.join(" · ") + outlook}
            </Text>
          ) : (
            <Text className={styles.label}>Reputation: reading…</Text>
          )}
          <TextButton
            label="Mark"
            onPressed={() => void chooseMyEchoMark(here, echo)}
            testId="echo-my-mark"
          />
        </div>
      )}
    </div>
  );
}

/**
 * A private Varo offers its invite key, a public one Follow and Share. The key is offered to
 * members alone, and not once the Varo has ended.
 */
function Buttons({ varo }: { varo: Varo }) {
  const here = usePlace();
  const { relayAccountId: me, zidure } = here.app;
  // The hooks below stand before the branch on the kind because React needs the same hooks in the
  // same order on each render. For a private Varo the id is a filler, and followed is not used
  // there.
  const id = "echo" in varo ? varo.echo.id : "";
  const followed = useApp(() => zidure.follows.isFollowed(id));
  const follow = useAction(async () => {
    // Follow is drawn for public Varos only; this check mainly lets TypeScript know that echo is
    // there.
    if (!("echo" in varo)) return;
    // Gives a refusal or nothing. On success the Follow button goes once isFollowed turns true,
    // while its busy flag covers the wait until then.
    const refusal = await zidure.follows.attunePublic(varo.echo);
    tellOutcome(here, refusal, ["Following {0}", PublicEcho.display(varo.echo)]);
  });
  // One action serves both kinds, so the Invite key and Share buttons run the same function, which
  // picks what to share.
  const share = useAction(() =>
    "echo" in varo ? shareVaro(here, varo.echo) : shareEchoKey(here, varo.chat),
  );

  if ("chat" in varo) {
    const { group } = varo.chat;
    // Returning null leaves out the whole button bar, since the key is the only thing it would
    // hold.
    if (!isMember(group, me) || group.ended) return null;
    return (
      <VelmuraButtonBar>
        <VelmuraButton
          label="Invite key"
          icon="key"
          kind="secondary"
          onPressed={share.run}
          testId="varo-invite-key"
        />
      </VelmuraButtonBar>
    );
  }
  return (
    <VelmuraButtonBar>
      {!followed && (
        <VelmuraButton label="Follow" icon="graphicEq" busy={follow.busy} onPressed={follow.run} />
      )}
      <VelmuraButton label="Share" icon="share" kind="secondary" onPressed={share.run} />
    </VelmuraButtonBar>
  );
}
