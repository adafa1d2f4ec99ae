import {
  type ComponentType,
  isValidElement,
  type ReactElement,
  type ReactNode,
  useEffect,
  useRef,
} from "react";
import type { PageProps } from "#core/pages.ts";
import { Over } from "#platform/over.ts";
import { DialogPrimaryAction, TextButton, VelmuraButtonBar } from "../../elements/buttons/buttons.tsx";
import type { IconName } from "../../elements/icons/icon.tsx";
import { ProgressRing } from "../../elements/progress-ring.tsx";
import type { Words } from "../../language/lang.ts";
import { scrollable } from "../../scrollable.ts";
import { IconOrb } from "../../settings/icon-orb.tsx";
import { Text, worded } from "../../text/text.tsx";
import { ChromeDialog } from "../chrome-surfaces.tsx";
import type { Place } from "../place.ts";
import { isAskedByClick, lastWasKey } from "../popups/last-press.tsx";
import { Barrier } from "../popups/popup-surface.tsx";
import styles from "./dialogs.module.css";

interface DialogAction<Answer> {
  label: Words;
  /** What the dialog gives when this is chosen. */
  answer: Answer;
  /** Stands out from the others; in red what can't be undone. */
  kind?: "primary" | "danger";
  testId?: string;
}

interface DialogProps<Answer> {
  icon: IconName;
  title: Words;
  body: Words | ReactElement;
  /** The least important first. The last one stands on top. */
  actions: readonly DialogAction<Answer>[];
  /** Warns already with its icon. */
  danger?: boolean;
}

/** Asks a question, and gives the answer that was chosen, or nothing when the user left it in another way. */
export function velmuraDialog<Answer>(here: Place, dialog: DialogProps<Answer>): Promise<Answer | undefined> {
  // Noted so that a user who is typing doesn't answer the dialog by accident.
  const isInField = document.activeElement?.matches("input, textarea, [contenteditable]") ?? false;
  const writes = isInField && !isAskedByClick();
  return openDialog<OpenDialogProps<Answer>, Answer>(here, VelmuraDialog, { ...dialog, writes });
}

interface OpenDialogProps<Answer> extends DialogProps<Answer> {
  /** The user was in a field when it opened, and hadn't asked for it by a click. */
  writes: boolean;
}

interface ConfirmProps {
  icon: IconName;
  title: Words;
  body: Words;
  confirmLabel: Words;
  cancelLabel?: Words;
  /** What can't be undone is red. */
  danger?: boolean;
  /** What stands below the text. */
  extra?: ReactNode;
}

/** True only when the user has chosen to. */
export async function velmuraConfirm(
  here: Place,
  { icon, title, body, confirmLabel, cancelLabel = "Cancel", danger = false, extra }: ConfirmProps,
): Promise<boolean> {
  const actions = [
    { label: cancelLabel, answer: false },
    { label: confirmLabel, answer: true, kind: danger ? "danger" : "primary" },
  ] as const;
  const content = (
    <>
      <Text {...worded(body)} as="p" />
      {extra}
    </>
  );
  return (await velmuraDialog<boolean>(here, { icon, title, body: content, actions, danger })) === true;
}

interface NoticeProps {
  icon: IconName;
  title: Words;
  body: Words | ReactElement;
  doneLabel?: Words;
}

/** Says something that wants to be read, and settles once it is closed. */
export async function velmuraNotice(
  here: Place,
  { doneLabel = "Done", ...notice }: NoticeProps,
): Promise<void> {
  await velmuraDialog(here, {
    ...notice,
    actions: [{ label: doneLabel, answer: undefined, kind: "primary" }],
  });
}

/** Shows a busy dialog that can't be dismissed, until the work has succeeded or failed. */
export async function showBusy<T>({ app, layer }: Place, work: Promise<T>): Promise<T> {
  const { id } = app.pages.open(Busy, {}, { layer, over: true, holds: true });
  try {
    return await work;
  } finally {
    app.pages.close(id);
  }
}

/** Shows a busy dialog for work that can go on without the user: their way back ends the wait, and all that was to follow it. */
export async function showWaiting<T>({ app, layer }: Place, work: Promise<T>): Promise<T> {
  const { answer, id } = app.pages.open(Busy, {}, { layer, over: true });
  const left = answer.then(() => {
    throw new Over("the user has turned back");
  });
  try {
    return await Promise.race([work, left]);
  } finally {
    app.pages.close(id);
  }
}

/** Opens a view on the surface of the dialogs. */
export function openDialog<Props extends object, Answer = void>(
  { app, layer, isPublic }: Place,
  View: ComponentType<Props & PageProps<Answer>>,
  props: Props,
): Promise<Answer | undefined> {
  const frame = (page: ReactNode, close: () => void) => (
    <>
      <Barrier close={close} />
      <ChromeDialog>{page}</ChromeDialog>
    </>
  );
  return app.pages.open(View, props, { layer, isPublic, over: true, frame }).answer;
}

function VelmuraDialog<Answer>({
  icon,
  title,
  body,
  actions,
  danger = false,
  writes,
  close,
}: OpenDialogProps<Answer> & PageProps<Answer>) {
  const bar = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (writes || !bar.current) return;
    // The Enter key answers, but never with what can't be undone.
    const buttons = [...bar.current.querySelectorAll("button")];
    const answer = buttons.at(actions.at(-1)?.kind === "danger" ? -1 : 0);
    answer?.focus({ focusVisible: lastWasKey(), preventScroll: true });
  }, [actions, writes]);
  return (
    <div className={styles.dialog}>
      <div className={styles.top}>
        <IconOrb name={icon} size={44} danger={danger} />
        <Text {...worded(title)} as="h2" />
      </div>
      <div ref={scrollable} className={styles.body} data-told>
        {isValidElement(body) ? body : <Text {...worded(body as Words)} as="p" />}
      </div>
      <div ref={bar} className={styles.actions}>
        <VelmuraButtonBar>
          {actions.toReversed().map(({ label, answer, kind, testId }) => {
            const button = { label, onPressed: () => close(answer), ...(testId && { testId }) };
            const key = String(label);
            if (!kind) return <TextButton key={key} {...button} />;
            return <DialogPrimaryAction key={key} {...button} danger={kind === "danger"} />;
          })}
        </VelmuraButtonBar>
      </div>
    </div>
  );
}

function Busy() {
  return (
    <>
      <Barrier />
      <div className={styles.busy}>
        <ProgressRing size={36} stroke={4} label="Please wait" />
      </div>
    </>
  );
}
