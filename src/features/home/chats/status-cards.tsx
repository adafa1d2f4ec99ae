/*
 * Shows a column of cards about the state of this device and account. StatusCards reads the app's
 * state through one selector into `due`, and the cards whose condition holds appear in the fixed
 * order of its JSX. Fixed texts are Status constants spread into StatusCard, the common frame,
 * while cards with changing texts build their title or body first. Buttons lead back to the app
 * through useAction or attempt, and a card goes when the state behind it changes, not by hiding
 * itself. TrustCard stands apart from that column and reads its own state.
 */
import { memo, type ReactNode } from "react";
import { placeTitle } from "#features/backup/places/place-kinds.ts";
import { lastTryFailed } from "#features/backup/screens/labels.ts";
import { showPlace } from "#features/backup/screens/show-backups.ts";
import { moveNews } from "#features/devices/move/move-texts.ts";
import { openMove } from "#features/devices/move/open-move.ts";
import { renewalWarning } from "#features/devices/screen/device-texts.ts";
import { showDeviceSync } from "#features/devices/sync/show-sync.ts";
import { TurnedAwayCard } from "#features/devices/turned-away/turned-away-card.tsx";
import { showLegal } from "#features/legal/show-legal.ts";
import { ringAsk, ringBlocker } from "#features/notifications/delivery-snapshot.ts";
import { openRingFix, turnOnNotifications } from "#features/notifications/turn-on-notifications.ts";
import { hiddenHistory } from "#features/people/contacts/empty-states.tsx";
import { showNumberVerify } from "#features/people/discovery/screens/show-discovery.ts";
import { NumberVerifyCard } from "#features/people/discovery/verify/number-verify-card.tsx";
import { openTrustedContacts } from "#features/security/recovery/open-trusted-contacts.ts";
import {
  NewAccountCard,
  OtherRelayCard,
  UnknownAccountCard,
} from "#features/security/relay-account/relay-account-cards.tsx";
import { PhraseNudgeCard } from "#features/security/words/nudge/phrase-nudge-card.tsx";
import { TypeWordsAction } from "#features/security/words/type-words-action.tsx";
import type { NetVerdict } from "#net/health/reachability.ts";
import type { Loss } from "#storage/losses.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { VelmuraRowAction } from "#ui/elements/buttons/buttons.tsx";
import { GradientText } from "#ui/elements/buttons/gradient.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { dayLabel, longDay } from "#ui/language/time-labels.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { RulesNoticeCard } from "../rules-notice-card.tsx";
import styles from "./status-cards.module.css";

interface Status {
  icon: IconName;
  /**
   * Becomes the name of a CSS variable in StatusCard: "danger" gives var(--danger). A new tone
   * therefore needs a variable of the same name in the styles.
   */
  tone: "muted" | "brand" | "danger";
  title: Words;
  body: Words;
}

/**
 * The title and body come from hiddenHistory. It is spread last, so an icon or tone added there
 * would win over the two given here.
 */
const futureDatabase: Status = { icon: "warning", tone: "danger", ...hiddenHistory };

/**
 * Rendered without onClose: the card stays for as long as rows.unreadable holds, since nothing is
 * sent or received during that time.
 */
const keysUnreadable: Status = {
  icon: "warning",
  tone: "danger",
  title: "Velmura can’t read your contacts’ keys",
  body: "Without them it can’t tell who is writing, so nothing is sent or received for now. It keeps trying: check that the disk has room. As a last resort, remove the account from this device, which deletes its chats here, and restore it with your recovery words.",
};

/**
 * Has a button to make room but none to dismiss it. It goes once diskRoom.isFull is no longer
 * true.
 */
const diskFull: Status = {
  icon: "warning",
  tone: "danger",
  title: "The disk is full",
  body: "New messages wait at your relay until there is room again, and calls don’t ring here.",
};

/**
 * Belongs to the loss "missing_keys". Unlike keysUnreadable, which describes a state that still
 * lasts, this tells of something that has happened, so the user can close it.
 */
const keysLost: Status = {
  icon: "warning",
  tone: "danger",
  title: "Your contacts’ keys were lost",
  body: "The file that held them is gone from this device, so Velmura fetches them again and can’t tell whether they have changed. Compare safety numbers with the people who matter.",
};

/**
 * For "damaged_history", where the file is still there but could not be opened. A missing file is
 * a loss of its own, with the text in historyLost, because the advice differs.
 */
const setAside: Status = {
  icon: "warning",
  tone: "danger",
  title: "Your earlier chats couldn’t be read",
  body: "The chat history on this device could not be opened. Its file was set aside, not deleted, and a new history has begun.",
};

const historyLost: Status = {
  icon: "warning",
  tone: "danger",
  title: "Your earlier chats are gone from this device",
  body: "The file that held them is missing, so a new history has begun. If you have a backup, restore it from Settings → Back-Up & Storage → Back-up & Restore.",
};

/**
 * The one loss with the brand tone instead of danger: the chats may still be on another device,
 * and the card offers a sync to fetch them.
 */
const missedChats: Status = {
  icon: "sync",
  tone: "brand",
  title: "Your other devices may have more of your chats",
  body: "Some of what came while this device was off, or before it was linked, may only be there. Sync with one of them to have it here too.",
};

/**
 * Appears with TypeWordsAction below it, as typing the new words is what starts the backups again.
 */
const backupsEnded: Status = {
  icon: "warning",
  tone: "danger",
  title: "These chats are no longer backed up",
  body: "Your account moved to new recovery words on another device of yours, and this one does not keep them. Type them here, and it makes backups again.",
};

/** What would keep the account from coming back if this computer broke tonight. */
const gapCards = { words: PhraseNudgeCard, backups: BackupsFailCard, pieces: FewPiecesCard };

/**
 * Leaving out "healthy" makes the compiler ask for a text for every other verdict. It also means
 * that a caller has to rule out "healthy" before looking one up, as NetStatusCard does.
 */
const verdicts: Record<Exclude<NetVerdict, "healthy">, Status> = {
  offline: {
    icon: "errorOutline",
    tone: "muted",
    title: "This device is offline",
    body: "No network connection. Messages you send are kept and go out as soon as you are back — nothing is lost.",
  },
  unreachable: {
    icon: "errorOutline",
    tone: "brand",
    title: "Can’t reach Velmura from this network",
    body: "Your device is online but our relay is not answering. We cannot tell yet whether that is us or this network. Trying mobile data instead of Wi-Fi (or the other way round) usually settles it in seconds.",
  },
  interfered: {
    icon: "warning",
    tone: "danger",
    title: "This network is interfering with Velmura",
    body: "Connections are being cut, or this network is answering for our address with one that is not ours. That is not a fault at our end and not a fault of your device. Another network will very likely work.",
  },
  closed: {
    icon: "errorOutline",
    tone: "brand",
    title: "This relay takes nobody new",
    body: "It no longer knows your account. Ask whoever runs it to let you in. Your chats are still here, and messages you send are kept until then.",
  },
};

/**
 * The body for a relay with a host name of its own that can't be reached, when the last failure
 * had nothing to do with its certificate.
 */
const silent =
  "Your relay is not answering, or this network does not let you through to it. Messages you send are kept and go out as soon as it is back. If it stays away, ask whoever runs it.";
/**
 * Takes the place of `silent` when the last failure was "certificate". Waiting may not help then,
 * so the text names what the user can check.
 */
const untrusted =
  "This computer does not trust your relay’s certificate: it may have expired, or the date on this computer is wrong. On a hotel’s or train’s Wi-Fi, open any page and log in first. Messages you send are kept. If the date is right, tell whoever runs the relay.";

/** What the user should know of this device and their account before they read on. */
export const StatusCards = memo(function StatusCards() {
  const here = usePlace();
  const closeRules = useAction(() => here.app.onboarding.closeRulesNotice());
  // Reading the rules also closes their notice, so the card does not wait for a second tap after
  // the terms have been opened.
  const readRules = () => {
    closeRules.run();
    showLegal(here, "terms");
  };
  const turnOn = useAction(() => turnOnNotifications(here));
  // Handed to RingBlockedCard if the platform's do-not-disturb state says that it has settings to
  // open. Otherwise that card gets no handler and shows no button.
  const openSettings = useAction(() => openRingFix(here, "dnd"));
  // Takes the loss first and returns the tap handler, so closeLoss("missing_keys") in the JSX
  // closes nothing yet. The loss passed here must be the one that the card's condition asks
  // losses.has about, or the tap would close another and leave the card standing.
  const closeLoss = (loss: Loss) => () => attempt(here, () => here.app.losses.close(loss));
  // Goes with the backupsEnded card, whose news comes from newWords. The card for `due.move` is a
  // different one and has no close button.
  const closeMove = useAction(() => here.app.newWords.dismissNews());
  const closeRestored = useAction(() => here.app.backups.offer.dismissPostRestoreNotice());
  // Works out here which cards exclude each other. `unheard` requires that notifOff is false, so
  // the cards for notifications that are off and for do-not-disturb can't both show. `daysLinked`
  // is undefined while the device is turned away, so no count of days reaches renewalWarning then.
  const due = useApp(
    ({
      backups,
      connection,
      devices,
      discovery,
      diskRoom,
      linking,
      losses,
      newWords,
      notices,
      onboarding,
      orgs,
      recovery,
      relayAccount,
      rows,
      storeBoot,
    }) => ({
      unknownAccount: relayAccount.isUnknown,
      newAccount: relayAccount.hasBegunAnew,
      otherRelay: relayAccount.mayGoAlong,
      workEndsAt: orgs.ending.dueAt,
      restored: backups.offer.postRestoreNotice,
      fromFuture: storeBoot.dbFromFuture !== undefined,
      keysUnreadable: rows.unreadable,
      diskFull: diskRoom.isFull,
      keysLost: losses.has("missing_keys"),
      setAside: losses.has("damaged_history"),
      historyLost: losses.has("missing_history"),
      missedChats: losses.has("missed_chats"),
      turnedAway: connection.turnedAway,
      backupsEnded: newWords.rotationNews.backupsEnded,
      daysLinked: connection.turnedAway ? undefined : devices.certDaysLeft,
      move: moveNews(linking.move),
      verdict: connection.netVerdict,
      notifOff: notices.health.notifOff,
      unheard: !notices.health.notifOff && ringBlocker(notices.health.snapshot) === "dnd",
      hasSettings: notices.health.snapshot.doNotDisturb?.hasSettings,
      notifRefused: notices.health.snapshot.notificationsRefused,
      number: discovery.verify.showNumberVerifyCard,
      numberPaused: discovery.verify.inVerifyState === "paused",
      ceremony: discovery.verify.inSealCeremony,
      gap: recovery.gap,
      rules: onboarding.rulesNoticeDue,
    }),
  );
  // Without a result there is no renewal card. Its field is called `text`, not `body`, so it is
  // passed on by hand below instead of being spread.
  const renewal = renewalWarning(due.daysLinked);
  // Holds the component itself, under a capitalised name because JSX takes a lower-case one for an
  // HTML element. The app reports one gap at a time: "pieces" picks FewPiecesCard, and no gap
  // leaves this falsy, so nothing is drawn.
  const GapCard = due.gap && gapCards[due.gap];
  // The order here is the order on screen, with what keeps chats from being read or received at
  // the top. TurnedAwayCard replaces NetStatusCard instead of joining it. The end of the work
  // account is compared with undefined, so a time of 0 would still show its card.
  return (
    <div className={styles.cards}>
      {due.fromFuture && <StatusCard {...futureDatabase} />}
      {due.keysUnreadable && <StatusCard {...keysUnreadable} />}
      {due.diskFull && (
        <StatusCard {...diskFull}>
          <VelmuraRowAction label="Make room" onTap={() => here.app.media.lists.makeRoom()} />
        </StatusCard>
      )}
      {due.keysLost && <StatusCard {...keysLost} onClose={closeLoss("missing_keys")} />}
      {due.setAside && <StatusCard {...setAside} onClose={closeLoss("damaged_history")} />}
      {due.historyLost && <StatusCard {...historyLost} onClose={closeLoss("missing_history")} />}
      {due.missedChats && (
        <StatusCard {...missedChats} onClose={closeLoss("missed_chats")}>
          <VelmuraRowAction label="Sync my devices" onTap={() => attempt(here, () => showDeviceSync(here))} />
        </StatusCard>
      )}
      {due.unknownAccount && <UnknownAccountCard />}
      {due.newAccount && <NewAccountCard />}
      {due.otherRelay && <OtherRelayCard />}
      {due.turnedAway ? <TurnedAwayCard why={due.turnedAway} /> : <NetStatusCard verdict={due.verdict} />}
      {due.workEndsAt !== undefined && <WorkEndsCard at={due.workEndsAt} />}
      {due.move && (
        <StatusCard icon="devices" tone="brand" {...due.move}>
          <VelmuraRowAction label="Go on" onTap={() => attempt(here, () => openMove(here))} />
        </StatusCard>
      )}
      {renewal && (
        <StatusCard icon="warning" tone="danger" title={renewal.title} body={renewal.text}>
          <TypeWordsAction />
        </StatusCard>
      )}
      {due.backupsEnded && (
        <StatusCard {...backupsEnded} onClose={closeMove.run}>
          <TypeWordsAction />
        </StatusCard>
      )}
      {due.notifOff && <NotifOffCard refused={due.notifRefused} onTurnOn={turnOn.run} />}
      {due.unheard && <RingBlockedCard onOpen={due.hasSettings ? openSettings.run : undefined} />}
      {due.restored && <RestoreNoticeCard onDismiss={closeRestored.run} />}
      {due.number && (
        <NumberVerifyCard
          paused={due.numberPaused}
          sealCeremony={due.ceremony}
          onTap={() => attempt(here, () => showNumberVerify(here))}
        />
      )}
      {GapCard && <GapCard />}
      {due.rules && <RulesNoticeCard onRead={readRules} onClose={closeRules.run} />}
    </div>
  );
});

/**
 * Picks the text in three steps: nothing for "healthy", the named host for "unreachable" with a
 * foreignHost, and the table of verdicts for the rest. With a foreignHost set, "offline" still
 * gets the table's text, since the fault then lies with this device's connection and not with that
 * relay.
 */
export function NetStatusCard({ verdict }: { verdict: NetVerdict }) {
  // `distrusted` matters in the last branch alone, where it decides between the two bodies for a
  // named host.
  const { foreignHost, distrusted } = useApp(({ connection, program }) => ({
    foreignHost: connection.foreignHost,
    distrusted: program.reachability.lastFailure === "certificate",
  }));
  // Has to come before the lookup: `verdicts` has no entry for "healthy", and this return is what
  // narrows the type to the keys it does have. React draws nothing for false.
  if (verdict === "healthy") return false;
  if (verdict !== "unreachable" || foreignHost === undefined) return <StatusCard {...verdicts[verdict]} />;
  return (
    <StatusCard
      icon="errorOutline"
      tone="brand"
      title={["{0} can’t be reached", foreignHost]}
      body={distrusted ? untrusted : silent}
    />
  );
}

/** The organisation can't be asked, as when its relay is gone. */
export function WorkEndsCard({ at }: { at: number }) {
  const lang = useLang();
  // The clock comes from the app's state and not from Date, so the label below follows the same
  // time as the rest of the app.
  const { clock } = useAppState();
  // The later of the deadline and the present is shown, so the card can't name a day that has
  // passed: with a deadline on Monday and a clock at Wednesday, it says Wednesday.
  return (
    <StatusCard
      icon="warning"
      tone="danger"
      title="Your organisation can’t be reached"
      body={[
        "If it doesn’t answer by {0}, this work account and its chats are wiped from this device. If it has moved to another relay, start Velmura with that one. If not, ask whoever runs it.",
        // A computer that was off until after that day still gets an hour.
        dayLabel(Math.max(at, clock.now()), lang),
      ]}
    />
  );
}

/** Says that no backup has arrived anywhere for weeks. */
function BackupsFailCard() {
  const here = usePlace();
  const lang = useLang();
  // The reason is looked up inside the selector because lastTryFailed needs the app. Without a
  // place to mend, `why` is as undefined as `place`.
  const { last, place, why } = useApp((app) => {
    const { places, schedule } = app.backups;
    const place = schedule.placeToMend;
    return { last: places.lastBackupOkAt, place, why: place && lastTryFailed(app, place.id) };
  });
  // Both are needed: the place for the button and the reason for the body. So the gap "backups"
  // alone does not guarantee a card.
  if (!place || !why) return null;
  const { clock, program } = here.app;
  // With no successful backup so far there is no date to name, so the title speaks of the device
  // instead. Otherwise it gives the day of the last one that went through.
  return (
    <StatusCard
      icon="warning"
      tone="danger"
      title={
        last === undefined
          ? `No backup of this ${program.platform.device.word} yet`
          : ["No backup since {0}", longDay(last, clock.now(), lang)]
      }
      body={why}
    >
      <VelmuraRowAction
        label={["Open {0}", placeTitle(place)]}
        onTap={() => attempt(here, () => showPlace(here, place.id))}
      />
    </StatusCard>
  );
}

/**
 * Chosen through gapCards for the gap "pieces". It can't be dismissed: it stays until recovery.gap
 * says something else.
 */
function FewPiecesCard() {
  const here = usePlace();
  return (
    <StatusCard
      icon="warning"
      tone="danger"
      title="Too few people hold a piece of your recovery key"
      body="As it is, your trusted contacts can’t bring you back. Hand out a new set of pieces."
    >
      <VelmuraRowAction
        label="Trusted contacts"
        onTap={() => attempt(here, () => openTrustedContacts(here))}
      />
    </StatusCard>
  );
}

/** Says that notices are off. Once the user has refused them, only the settings of the browser help. */
export function NotifOffCard({ refused, onTurnOn }: { refused: boolean | undefined; onTurnOn: () => void }) {
  // The word for the device is translated by itself first, because it is then set into the title
  // as plain text.
  const word = useLang().tx(useAppState().program.platform.device.word);
  // `refused` changes the texts and nothing else: both labels call the same onTurnOn. While it is
  // undefined, the card reads as if nothing had been refused and offers "Turn on".
  return (
    <StatusCard
      icon="notificationsOff"
      tone="danger"
      title={`Notifications are off on this ${word}`}
      body={
        refused
          ? "Nothing pops up, so new messages wait until you open Velmura. In the browser’s site settings for this window, turn on notifications."
          : "Nothing pops up, so new messages wait until you open Velmura."
      }
    >
      <VelmuraRowAction label={refused ? "Open Settings" : "Turn on"} onTap={onTurnOn} />
    </StatusCard>
  );
}

/** For calls that neither ring nor show, since the user doesn't want to be disturbed. */
export function RingBlockedCard({ onOpen }: { onOpen?: (() => void) | undefined }) {
  // Takes the button's label out, so that the remaining words can be spread into StatusCard
  // without a prop it does not know. Without onOpen the label goes unused and the card is text
  // alone.
  const { button, ...words } = ringAsk.dnd;
  return (
    <StatusCard icon="phoneDisabled" tone="danger" {...words}>
      {onOpen && <VelmuraRowAction label={button} onTap={onOpen} />}
    </StatusCard>
  );
}

/**
 * Lays out its own GlassCard, since it has a bar where StatusCard has an icon, and a gradient
 * heading. It keeps no state: onDismiss has to clear the notice in the app for the card to go.
 */
export function RestoreNoticeCard({ onDismiss }: { onDismiss: () => void }) {
  return (
    <GlassCard raised radius={10} inset="14px 6px 14px 14px">
      <div className={styles.restored}>
        <span className={styles.bar} />
        <div>
          <GradientText as="h2">Welcome back — identity restored</GradientText>
          <Text as="p">
            You started without a backup, so this list starts fresh. Chats reappear as people message you, or
            say hello first: add a :Handle or share your ID. A backup can still be restored from Settings →
            Back-Up & Storage → Back-up & Restore.
          </Text>
        </div>
        <IconButton icon="close" label="Dismiss" onClick={onDismiss} />
      </div>
    </GlassCard>
  );
}

/** The end of the list. */
export const TrustCard = memo(function TrustCard() {
  // When true, the promise below leaves out the word "number", which would not hold where the user
  // is asked for one.
  const asksForNumber = useApp(({ discovery }) => discovery.verify.indiaWords);
  return (
    <div className={styles.trust}>
      <ListPanel>
        <div className={styles.promise}>
          <Icon name="lock" size={26} />
          <Text>
            {asksForNumber ? "No name or email — by design" : "No name, number or email — by design"}
          </Text>
        </div>
        <p>
          <Text>End-to-End Encrypted, we can’t read them. Your keys never reach us unsealed.</Text>{" "}
          <Text as="strong">Private · Secure · Direct</Text>
        </p>
      </ListPanel>
    </div>
  );
});

interface StatusCardProps extends Status {
  /**
   * Its presence decides whether there is a close button at all. A card for a state that the user
   * can't wave away leaves it out.
   */
  onClose?: () => void;
  /** A button below the text. */
  children?: ReactNode;
}

/**
 * The frame that the cards with an icon, a title and a body share. Its role "status" makes it a
 * polite live region, so a screen reader can announce a change in it without interrupting. The
 * children come after the body, in the same column.
 */
function StatusCard({ icon, tone, title, body, onClose, children }: StatusCardProps) {
  return (
    <GlassCard inset={14} radius={9}>
      <div className={styles.status} role="status">
        <span style={{ color: `var(--${tone})` }}>
          <Icon name={icon} size={20} />
        </span>
        <div>
          <Text {...worded(title)} as="h2" />
          <Text {...worded(body)} as="p" />
          {children}
        </div>
        {onClose && <IconButton icon="close" label="Dismiss" onClick={onClose} />}
      </div>
    </GlassCard>
  );
}
