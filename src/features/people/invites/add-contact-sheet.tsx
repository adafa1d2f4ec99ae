/*
 * Lets two people connect in either of two ways: the upper half shows the user's own invite as a
 * QR code, with buttons to scan or share one, and the lower half takes a link, id or handle typed
 * by hand. Both halves read what they get with parseInvite and pass the result on to contacts,
 * which answers with the text of a problem, or with undefined when it worked. A problem is shown
 * over the open sheet, so that the user can try again; success closes it.
 */
import { useState } from "react";
import type { AppState } from "#core/hall.ts";
import type { PageProps } from "#core/pages.ts";
import { shortId } from "#platform/log-text.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { HandleGlyph } from "#ui/avatars/handle-name.tsx";
import { SecureBadge } from "#ui/brand/secure-badge.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { tr } from "#ui/language/tr.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SheetCloseButton } from "#ui/over/sheets/corner-close.tsx";
import { SheetGrabber } from "#ui/over/sheets/sheets.tsx";
import { scanFor } from "#ui/scan/scan-code.ts";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { openFindPeople } from "../discovery/screens/show-discovery.ts";
import styles from "./add-contact-sheet.module.css";
import { parseInvite, type VelmuraInvite } from "./invite-link.ts";
import { MyQr } from "./my-qr.tsx";
import { shareInvite } from "./share-invite.tsx";

export function AddContactSheet({ close }: PageProps) {
  return (
    <div className={styles.sheet}>
      <SheetGrabber />
      <div className={styles.title}>
        <Text as="h2">{tr("connect_title")}</Text>
        <SheetCloseButton />
      </div>
      <Text as="p" className={styles.body}>
        {tr("connect_body")}
      </Text>
      <div className={styles.ways}>
        <MyInvite close={close} />
        <AddByHand close={close} />
      </div>
    </div>
  );
}

function MyInvite({ close }: PageProps) {
  const here = usePlace();
  // Undefined until the relay knows the account. MyQr then shows a hint in place of the code, and
  // the share button gets no handler. Building the link can also mint and store a new code, when
  // no earlier one has enough time left.
  const code = useApp(({ invites }) => invites.myInviteUri());
  const share = useAction(() => shareInvite(here));

  function findPeople(): void {
    // This sheet's own place goes with it.
    const below = new Place(here.app, here.layer);
    close();
    attempt(below, () => openFindPeople(below));
  }

  // parseInvite decides what counts as a match, so the camera accepts the same texts as the field
  // below. The sheet may be closed while the scan runs; what was scanned is then dropped, and
  // nobody is added behind the user's back.
  const scan = useAction(async () => {
    const invite = await scanFor(here, parseInvite);
    if (invite && !here.gone) await addScanned(here, invite, close);
  });

  return (
    <section className={styles.mine}>
      <MyQr code={code} />
      <Text as="p">{tr("your_code")}</Text>
      <VelmuraButtonBar fullWidth>
        <VelmuraButton label="Find people I know" icon="contactsOutlined" onPressed={findPeople} />
        <VelmuraButton
          label="Scan a code"
          icon="qrCodeScanner"
          kind="secondary"
          busy={scan.busy}
          onPressed={scan.run}
        />
        <VelmuraButton
          label="Share invite"
          icon="share"
          kind="secondary"
          busy={share.busy}
          onPressed={code === undefined ? undefined : share.run}
        />
      </VelmuraButtonBar>
    </section>
  );
}

function AddByHand({ close }: { close: () => void }) {
  const here = usePlace();
  const connected = useApp(({ settings }) => settings.connectedMode);
  const [who, setWho] = useState("");
  const [label, setLabel] = useState("");
  const { busy, run } = useAction(async () => {
    const problem = await add(here.app, who.trim(), label.trim());
    // Returns before close, so the sheet and both fields keep what was typed.
    if (problem !== undefined) return showVelmuraSnack(here, problem, { kind: "error" });
    close();
    showVelmuraSnack(here, tr("contact_added"), { kind: "success" });
  });

  return (
    <div className={styles.theirs}>
      <Text as="h3">{tr("or_by_handle")}</Text>
      <TextField
        name={tr("or_by_handle")}
        value={who}
        onChange={setWho}
        hint={connected ? "Paste their invite link" : "Velmura:… handle"}
        leading={<HandleGlyph size={18} />}
        plain
        className={styles.field}
        testId="add-contact-id"
      />
      <TextField
        name="Label for yourself (stays on your device)"
        value={label}
        onChange={setLabel}
        hint="Label for yourself (stays on your device)"
        leading={<Icon name="badge" size={18} />}
        capitalization="words"
        // What is typed while the relay is asked would be lost: the sheet closes with the answer.
        readOnly={busy}
        className={styles.field}
        testId="add-contact-label"
      />
      <VelmuraButtonBar fullWidth>
        <VelmuraButton label={tr("add_contact")} busy={busy} onPressed={run} />
      </VelmuraButtonBar>
      <p className={styles.badge}>
        <SecureBadge text={tr("private_session")} />
      </p>
    </div>
  );
}

/**
 * Ends in one of three ways: the chat that already exists is opened, a problem is told over the
 * open sheet, or the contact is added and the sheet closes.
 */
async function addScanned(here: Place, invite: VelmuraInvite, close: () => void): Promise<void> {
  const { contacts, conversations, log, navigation, relayAccountId } = here.app;
  const { accountId } = invite;
  // The user's own id is never looked up among the chats. Scanning one's own code therefore goes
  // on to addContactFromInvite, whose answer decides what is told.
  const known = accountId === relayAccountId ? undefined : conversations.byAccount(accountId);
  // What is told afterwards stands above the page below this sheet.
  const below = new Place(here.app, here.layer);
  if (known) {
    // Nothing is added for an account that has a chat: the code and handle in the scanned invite
    // go unused. The log gets only a shortened id.
    log("contact", "dup_open", { acct: shortId(accountId) });
    close();
    navigation.openChatAt(known.contact.id);
    return showVelmuraSnack(below, "Already connected — here's your chat.");
  }
  const problem = await contacts.addContactFromInvite(invite);
  if (problem !== undefined) return showVelmuraSnack(here, problem, { kind: "error" });
  close();
  showVelmuraSnack(below, tr("contact_added"), { kind: "success" });
}

/** Gives why it didn't work. */
async function add(app: AppState, who: string, label: string): Promise<string | undefined> {
  const { contacts, connection, settings } = app;
  // A bare account id counts as an invite too, if it has 6 to 64 hex digits and dashes and starts
  // with six digits.
  const invite = parseInvite(who);
  if (!invite) {
    // In connected mode, text that is no invite is refused with a hint. Otherwise it is passed on
    // as it was typed, as with a handle.
    if (settings.connectedMode)
      return "Paste their invite link or Account ID to connect. Their “Share invite” makes the link.";
    return contacts.addContact(label, who);
  }
  // An invite names an account on the relay, so the mode is switched on and awaited before the
  // contact is added.
  if (!settings.connectedMode) await connection.setConnectedMode();
  return contacts.addContactFromInvite(invite, label);
}
