/*
 * Draws the sheet that asks why a person is reported and whether messages go along. The switch
 * holds the only state; tapping a reason closes the sheet at once with that reason and the
 * switch's current position, so there is no separate confirm step. Nothing is blocked or sent from
 * here: the caller acts on the choice it gets back.
 */
import { useState } from "react";
import { websiteOf } from "#build";
import type { PageProps } from "#core/pages.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { SheetGrabber } from "#ui/over/sheets/sheets.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./report-sheet.module.css";

export interface ReportSheetProps {
  inGroup: boolean;
  /** How many messages are picked; none for the whole chat. */
  picked: number | undefined;
}

export interface ReportChoice {
  reason: string;
  /** The messages go to the board. */
  send: boolean;
}

/**
 * Each string is the label, the list key, the end of the test id and the reason handed to the
 * caller, so rewording one also changes what a report says and what tests look for.
 */
const reasons = [
  "Spam or scam",
  "Harassment or bullying",
  "Inappropriate content",
  "Impersonation",
  "Something else",
];

export function ReportSheet({ close, ...asked }: ReportSheetProps & PageProps<ReportChoice>) {
  const [send, setSend] = useState(true);
  const { title, explanation } = whatGoes(asked);
  // Who can read a report depends on the build: one that has a website names Velmura's own store,
  // any other names whoever runs the relay.
  const keeping = websiteOf(useAppState().program.build)
    ? "Velmura keeps it 90 days in a separate reports store, not on the relay."
    : "Whoever runs your relay can read it, for 90 days.";
  return (
    <div className={styles.sheet}>
      <SheetGrabber />
      <Text as="h2" className={styles.title}>
        Report :Handle
      </Text>
      <VelmuraSwitchTile
        title={title}
        subtitle={
          send
            ? `${explanation} ${keeping} We’ll also block this :Handle.`
            : "The report stays on your device. We’ll also block this :Handle."
        }
        contentPadding="0 18px"
        value={send}
        onChanged={setSend}
        testId="report-send"
      />
      {reasons.map((reason) => (
        <SheetLine
          key={reason}
          icon="flagOutlined"
          label={reason}
          testId={`report-${reason}`}
          onTap={() => close({ reason, send })}
        />
      ))}
    </div>
  );
}

/**
 * `picked` is tested before `inGroup`, so messages picked in a group get the wording for picked
 * ones. The 2,000 in the other two texts has to agree with the limit that `Reports` cuts its list
 * to.
 */
function whatGoes({ inGroup, picked }: ReportSheetProps): { title: string; explanation: string } {
  if (picked !== undefined)
    return {
      title:
        picked === 1
          ? "Send the selected message to Velmura"
          : `Send the ${picked} selected messages to Velmura`,
      explanation:
        "Only what you picked goes: their messages with proof that they sent them where their app gave one, yours as context.",
    };
  if (inGroup)
    return {
      title: "Send their messages in this group to Velmura",
      explanation:
        "Everything they sent in this group goes (the newest 2,000), with proof that they sent it where their app gave one. Other members’ messages are not sent.",
    };
  return {
    title: "Send this chat to Velmura",
    explanation:
      "The whole chat goes (the newest 2,000 messages): theirs with proof that they sent them where their app gave one, yours as context.",
  };
}
