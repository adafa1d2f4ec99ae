/*
 * Draws the settings page for the account's devices: the approval switch, waiting requests, the
 * device list, recent changes, warnings and the ways to add a device. The parts read their state
 * from the app by themselves, so DevicesScreen passes them nothing. Rows don't change anything
 * directly: they hand a flow to the run function of Registry, which calls it with the current
 * place. The flows ask the user and call the app, and the rows follow from the app's state.
 */
import type { ReactNode } from "react";
import { securityNoticeTitle } from "#features/security/alerts/security-notice-words.ts";
import { RotationCard } from "#features/security/new-words/rotation-card.tsx";
import { TypeWordsAction } from "#features/security/words/type-words-action.tsx";
import type { DeviceRequest, OwnDevice } from "#net/api/device-calls.ts";
import { quotedName } from "#records/shown-name.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraRowAction } from "#ui/elements/buttons/buttons.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { CardNote, SurfaceCard } from "#ui/elements/cards.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { verbatim, type Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { plainWhen } from "#ui/language/time-labels.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { deviceIcon } from "../device-icon.ts";
import { devicesUnknown, deviceTimes, deviceWarnings, requestLine } from "./device-texts.ts";
import styles from "./devices-screen.module.css";
import {
  runApproveDeviceFlow,
  runDenyDeviceFlow,
  runDeviceApprovalSwitch,
  runLinkFlow,
  runMoveFlow,
  showDeviceActions,
} from "./show-device-flows.tsx";

/**
 * Older notices stay in the app's state and are just not drawn.
 */
const mostChanges = 10;

/**
 * Paragraphs uses each text as its React key, so no two texts in one list may be the same.
 */
const registry = [
  "Every device listed here is you: one identity and one handle. Your contacts see a single account, not one per device.",
  "Each record carries a signature by your identity key. Linking does not copy message history by itself, because we cannot read it to move it: sending your chats, Sync my devices or a backup brings it across.",
];

/**
 * The bullets are part of the texts, as each entry is drawn as a plain paragraph and not as a list
 * item.
 */
const whatComesAcross = [
  "Move to a new device takes your history along by itself.",
  "Linking moves your identity. Your history follows in one of three ways:",
  "• Send my chats to my new device (Settings → Back-Up & Storage) takes everything straight from the old device to the new one — chats, photos, files, voice notes, call recordings, transcripts and your profile pictures.",
  "• Sync my devices (Settings → Back-Up & Storage) gives two devices you keep using each what the other is missing — chats, photos, files and call recordings — and never brings back what one of them deleted.",
  "• A backup can be restored on the new device (Settings → Back-Up & Storage → Back-up & Restore). It holds your chats and their media, sealed with your 12 words, wherever you keep it. Media that was already delivered has left the relay and cannot be fetched from it again.",
  "Before you link, on the OLD device: tap Back up now (Settings → Back-Up & Storage → Back-up & Restore) and let it finish once, or choose Send my chats to my new device after linking. That also brings your profile pictures across.",
];

export function DevicesScreen() {
  const { devices } = useAppState();
  // Only the button uses this. The page doesn't load the list when it mounts, so whoever opens it
  // starts the first refresh, as openDevices does.
  const refresh = useAction(() => devices.refreshDevices());
  const button = <IconButton icon="refresh" label="Refresh" aria-busy={refresh.busy} onClick={refresh.run} />;
  return (
    <SettingsFrame title="Linked devices" actions={button}>
      <RotationCard />
      <Card icon="devices" title="Your device registry">
        <Paragraphs texts={registry} />
      </Card>
      <Registry />
      <RecentChanges />
      <Warnings />
      <WaysIn />
      <Card icon="help" title="What comes across, and how">
        <Paragraphs texts={whatComesAcross} />
      </Card>
    </SettingsFrame>
  );
}

/** Runs one of the flows. They belong to the list, since an answer takes its own row away. */
type Run = (flow: (here: Place) => Promise<void>) => void;

/**
 * Holds the one action that all rows below share. If a row had its own, answering a request would
 * remove the row, and its action with it, while the flow is still running.
 */
function Registry() {
  const here = usePlace();
  // The flow is an argument, so one action can run any of them: a row passes a function of the
  // place, and this fills the place in.
  const { run } = useAction<Parameters<Run>>((flow) => flow(here));
  // An approval of undefined means that the relay hasn't told of it yet, which is not the same as
  // false. Undefined hides the switch, false shows it turned off.
  const { approval, own, requests, rows } = useApp(({ devices }) => ({
    approval: devices.deviceApproval,
    own: devices.deviceId,
    requests: devices.deviceRequests,
    rows: devices.ownDevices,
  }));
  // The platform's own noun for the device, put into the switch's subtitle.
  const { word } = here.app.program.platform.device;
  // An empty list has two readings. While approval is undefined, the devices are merely unknown,
  // so the note speaks of connecting. Once it is known, the account really has no records yet.
  return (
    <>
      {approval !== undefined && (
        <SurfaceCard inset={0}>
          <VelmuraSwitchTile
            title="Approve new devices"
            subtitle={`A new device joins only when one of these approves it. If nobody answers in 72 hours it joins by itself, so losing your only ${word} never locks you out.`}
            value={approval}
            onChanged={(on) => run((here) => runDeviceApprovalSwitch(here, on))}
          />
        </SurfaceCard>
      )}
      {requests.map((request) => (
        <RequestRow key={request.request} request={request} run={run} />
      ))}
      {rows.length === 0 && (
        <CardNote
          text={
            approval === undefined
              ? devicesUnknown
              : "No device records yet — this device registers itself the next time it connects to the relay."
          }
        />
      )}
      {rows.map((device) => (
        <DeviceRow key={device.device_id} device={device} isOwn={device.device_id === own} run={run} />
      ))}
    </>
  );
}

/**
 * One device that waits for an answer. Its buttons only start a flow, and the row goes once the
 * request is no longer in the state.
 */
function RequestRow({ request, run }: { request: DeviceRequest; run: Run }) {
  const lang = useLang();
  // The name comes from the asking device, so it goes through quotedName. Where that gives
  // nothing, a translated general name takes its place, also in the dialogs.
  const label = quotedName(request.label) ?? lang.tx("A new device");
  // Takes a flow and gives back a tap handler. The approving and the denying flow have the same
  // parameters, so the type of one fits both. A request without an id is answered with an empty
  // one.
  const answer = (flow: typeof runDenyDeviceFlow) => () =>
    run((here) => flow(here, request.request ?? "", label));
  return (
    <Card icon="howToReg" title={["{0} asks to join", label]} warns>
      <Text as="p" verbatim>
        {requestLine(request, lang)}
      </Text>
      <div className={styles.buttons}>
        <VelmuraRowAction label="Approve" onTap={answer(runApproveDeviceFlow)} />
        <VelmuraRowAction label="Deny" kind="danger" onTap={answer(runDenyDeviceFlow)} />
      </div>
    </Card>
  );
}

function DeviceRow({ device, isOwn, run }: { device: OwnDevice; isOwn: boolean; run: Run }) {
  const lang = useLang();
  const { devices } = useAppState();
  const { blocked, device_id: id, is_primary } = device;
  // The same label heads the card, picks the icon and is named in the dialogs of the menu, so the
  // user sees one name throughout.
  const label = devices.listedName(id) ?? lang.tx("Device");
  // Empty when neither time can be read, and then the paragraph below is left out.
  const times = deviceTimes(device, lang);
  // Built for each row but drawn only for other devices that aren't blocked. This device can't be
  // removed from here, and a blocked one is already erasing itself.
  const menu = (
    <IconButton
      icon="moreVert"
      label="Device menu"
      onClick={() => run((here) => showDeviceActions(here, device, label))}
    />
  );
  // Only a primary device gets an icon by its label; linked ones share a general one. Where isOwn
  // is false, the tag is false too, and Card leaves it out.
  return (
    <Card
      icon={is_primary ? deviceIcon(label) : "devicesOther"}
      title={verbatim(label)}
      tag={isOwn && "This device"}
      control={!isOwn && !blocked && menu}
    >
      <Text as="p" slots={[id]} className={styles.id}>
        {is_primary ? "Primary · id {0}" : "Linked · id {0}"}
      </Text>
      {times && (
        <Text as="p" verbatim>
          {times}
        </Text>
      )}
      {blocked && (
        <Text as="p" className={styles.blocked}>
          Blocked · erasing itself
        </Text>
      )}
    </Card>
  );
}

function WaysIn() {
  const here = usePlace();
  // Moving and linking each have an action of their own, so the state of one row isn't that of the
  // other.
  const move = useAction(() => runMoveFlow(here));
  const link = useAction(() => runLinkFlow(here));
  return (
    <SurfaceCard inset={0}>
      <PanelRow
        icon="phonelinkErase"
        title="Move to a new device"
        subtitle="Scan the new device’s code. Your identity moves across, then you can retire this one."
        onTap={move.run}
        testId="move-device"
      />
      <PanelRow
        icon="qrCodeScanner"
        title="Link a new device"
        subtitle="Scan the QR shown on the new device. It joins this same identity, not a second account."
        onTap={link.run}
        testId="link-device"
      />
    </SurfaceCard>
  );
}

function RecentChanges() {
  const lang = useLang();
  const notices = useApp(({ accountPin }) => accountPin.accountNotices);
  // Without notices the whole card is left out, heading included.
  if (notices.length === 0) return null;
  // This counts on the notices being stored with the oldest first. Of 12, the slice keeps those at
  // index 2 to 11, and the one at 11 is shown on top. The slice is a copy, so reversing it leaves
  // the app's own list in order.
  const newest = notices.slice(-mostChanges).reverse();
  return (
    <Card icon="schedule" title="Recent account changes">
      <ul>
        {newest.map((notice) => (
          <Text key={notice.id} as="li" verbatim>
            {lang.tx(securityNoticeTitle(notice)) + (notice.at ? ` · ${plainWhen(notice.at)}` : "")}
          </Text>
        ))}
      </ul>
    </Card>
  );
}

function Warnings() {
  // Picks just the three facts that deviceWarnings reads, so that the texts and their conditions
  // stay apart from the drawing.
  const facts = useApp(({ devices: { certDaysLeft, removalUnfinished, replacedDevices } }) => ({
    certDaysLeft,
    removalUnfinished,
    replacedDevices,
  }));
  // The title serves as the key, so each warning needs one of its own. With nothing to warn of,
  // the list is empty and no card is drawn.
  return deviceWarnings(facts).map(({ title, text, needsWords }) => (
    <Card key={title} icon="warning" title={title} warns>
      <Text as="p" {...worded(text)} />
      {needsWords && <TypeWordsAction />}
    </Card>
  ));
}

/**
 * What the cards of this page have in common.
 */
interface CardProps {
  icon: IconName;
  title: Words;
  /**
   * False is allowed so that a caller can write a condition with && in place.
   */
  tag?: string | false;
  /** The user has something to see to. */
  warns?: boolean;
  /**
   * Stands beside the texts, at the end of the card. False draws nothing, as always in React.
   */
  control?: ReactNode;
  children: ReactNode;
}

/**
 * The frame for the page's cards. A warning shows in two ways: as emphasis on the surface, and as
 * data-warns for the stylesheet.
 */
function Card({ icon, title, tag, warns = false, control, children }: CardProps) {
  return (
    <SurfaceCard inset={14} emphasis={warns}>
      <div className={styles.card} data-warns={warns}>
        <Icon name={icon} />
        <div className={styles.texts}>
          <div className={styles.title}>
            <Text as="h2" {...worded(title)} maxLines={2} />
            {tag && <Text className={styles.tag}>{tag}</Text>}
          </div>
          {children}
        </div>
        {control}
      </div>
    </SurfaceCard>
  );
}

/**
 * Each text is its own key, which works because the lists are fixed and hold no text twice.
 */
function Paragraphs({ texts }: { texts: readonly string[] }) {
  return texts.map((text) => (
    <Text key={text} as="p">
      {text}
    </Text>
  ));
}
