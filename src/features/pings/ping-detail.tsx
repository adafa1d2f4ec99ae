/*
 * Shows one ping in a sheet and carries out what the user picks there. The sheet's buttons only
 * close it with a `Choice`; showPingDetail waits for that choice and then runs the action that
 * belongs to it. So a follow-up sheet or dialog doesn't open on top of this one. The sheet draws
 * the ping as it was handed in, but looks up its quote afresh.
 */
import type { ReactNode } from "react";
import type { PageProps } from "#core/pages.ts";
import { coveredText } from "#features/safety/texts/shown-words.ts";
import type { Ping } from "#records/cards/ping.ts";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./sheets.module.css";
import { showPingSheet } from "./show-ping-sheet.ts";
import { pingDistance, pingWhen } from "./time-texts.ts";
import { useChatOf } from "./use-chat-of.ts";
import { useNow } from "./use-now.ts";

type Choice = "open" | "done" | "edit" | "delete";

/** Each action runs after the sheet has closed. `onOpen` leads to the ping's message. */
export async function showPingDetail(here: Place, ping: Ping, onOpen: (ping: Ping) => void): Promise<void> {
  // The Record type makes the compiler ask for an action here whenever a `Choice` is added.
  const actions: Record<Choice, () => unknown> = {
    open: () => onOpen(ping),
    // Turns round the state that the ping had when the sheet opened, which is also the one that
    // the button's label was drawn from.
    done: () => here.app.pings.setPingDone(ping, !ping.done),
    edit: () => showPingSheet(here, { existing: ping }),
    delete: () => confirmDelete(here, ping),
  };
  // The name is the user's own text and is marked verbatim; only the fallback title is the app's
  // wording.
  const choice = await showVelmuraSheet<{ ping: Ping }, Choice>(
    here,
    PingDetail,
    { ping },
    { title: ping.name ? verbatim(ping.name) : "Ping" },
  );
  // There is no choice when the sheet was closed without one of its buttons, and the place may
  // have gone while it was open. The action is awaited, so its failure reaches the caller.
  if (choice && !here.gone) await actions[choice]();
}

async function confirmDelete(here: Place, ping: Ping): Promise<void> {
  const sure = await velmuraConfirm(here, {
    icon: "deleteOutline",
    title: "Delete this Ping?",
    body: "Its reminder is taken down too. The message it was set on is not touched.",
    confirmLabel: "Delete",
    danger: true,
  });
  if (sure) await here.app.pings.deletePing(ping);
}

function PingDetail({ ping, close }: { ping: Ping } & PageProps<Choice>) {
  const lang = useLang();
  const now = useNow();
  const { action, at, conversationId, done, id, messageId } = ping;
  // Undefined when the chat isn't found. Then there is nothing to open, and the quote, if any,
  // stands in a plain line instead of the button.
  const chat = useChatOf(conversationId);
  const quote = useApp(({ pings, safety }) => {
    // The ping's message may be taken back while the sheet is open.
    const preview = pings.pingById(id)?.preview;
    // Covers a ping that was deleted, one whose quote was dropped, and one that was set without a
    // message.
    if (!preview) return undefined;
    // `find` gives undefined when the chat doesn't hold the message, so the check below has to do
    // with the preview alone in that case.
    const message = chat?.chat.messages.find((one) => one.id === messageId);
    // What is covered in its bubble isn't read here.
    const isCovered = safety.texts.shouldBlurQuote(chat?.chat.contact.accountId, preview, message);
    // Runs of white space become one space, so "a\n\nb" is quoted as "a b" and stays one paragraph
    // under the chat's name.
    return `“${isCovered ? lang.tx(coveredText) : preview.replace(/\s+/g, " ")}”`;
  });
  return (
    <div className={styles.detail}>
      <Line icon="bolt" label="Action" value={action || "—"} />
      <Line
        icon="schedule"
        label="When"
        value={`${pingWhen(at, now, lang)} · ${done ? lang.tx("Done") : pingDistance(at, now, lang)}`}
      />
      {chat && (
        <button
          type="button"
          className={styles.open}
          data-testid="ping-open-message"
          onClick={() => close("open")}
        >
          <Line
            icon={chat.isNotebook ? "centerFocusStrong" : "forum"}
            label={chat.isNotebook ? "Set in the Reruv" : "Set in the chat with"}
            value={quote ? `${chat.name}\n${quote}` : chat.name}
            trailing={<Icon name="chevronRight" />}
          />
        </button>
      )}
      {!chat && quote && <Line icon="forum" label="Set on" value={quote} />}
      <div className={styles.buttons}>
        <VelmuraButtonBar>
          <VelmuraButton
            label={done ? "Not done yet" : "Mark done"}
            icon={done ? "undo" : "check"}
            onPressed={() => close("done")}
            testId="ping-done"
          />
          <VelmuraButton
            label="Edit"
            icon="edit"
            kind="secondary"
            onPressed={() => close("edit")}
            testId="ping-edit"
          />
          <VelmuraButton
            label="Delete"
            icon="deleteOutline"
            kind="secondary"
            onPressed={() => close("delete")}
            testId="ping-delete"
          />
        </VelmuraButtonBar>
      </div>
    </div>
  );
}

/**
 * Built from spans because it also stands inside a button, where HTML allows no block elements.
 * The label is the app's wording, while the value is shown verbatim.
 */
function Line({
  icon,
  label,
  value,
  trailing,
}: {
  icon: IconName;
  label: string;
  value: string;
  trailing?: ReactNode;
}) {
  return (
    <span className={styles.line}>
      <GradientIcon name={icon} size={20} />
      <span className={styles.texts}>
        <Text className={styles.label}>{label}</Text>
        <Text verbatim className={styles.value}>
          {value}
        </Text>
      </span>
      {trailing}
    </span>
  );
}
