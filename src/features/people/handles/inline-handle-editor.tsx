/*
 * Shows a handle as a line with a pencil, and swaps it for a text field while it is edited. The
 * outer component keeps track of whether editing is on; the field holds the typed text and the
 * last refusal, and loses both when it goes away. The text goes to the caller's save, and the
 * field closes once that answers undefined. The line shows what the caller passes in, so a saved
 * handle appears only when the caller hands it back.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { isComposing } from "#ui/text/composing.ts";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./inline-handle-editor.module.css";

interface InlineHandleEditorProps {
  /** Stands there while there is no handle. */
  placeholder: string;
  /** Without the ":" in front. */
  handle: string | undefined;
  /** Gives what is wrong with it, or nothing when it is saved. */
  save: (handle: string) => Promise<string | undefined>;
  /**
   * On unless set to false. It also puts an empty span before the name, opposite the pencil.
   */
  center?: boolean;
  /**
   * Multiplied by the --pt of the styles: 18 becomes calc(18 * var(--pt)).
   */
  fontSize?: number;
  /** Called for a tap on the handle instead of starting to edit. The pencil button still edits. */
  onTap?: (() => void) | undefined;
}

/** The user's :Handle, which becomes a field where it stands. */
export function InlineHandleEditor({
  placeholder,
  handle = "",
  save,
  center = true,
  fontSize = 18,
  onTap,
}: InlineHandleEditorProps) {
  const [editing, setEditing] = useState(false);
  const pencil = useRef<HTMLButtonElement>(null);
  // Holds the value from before the change. On first showing both are false, so the pencil doesn't
  // grab the focus just because the page opened.
  const wasEditing = useRef(false);
  useEffect(() => {
    // Returns the focus to the pencil when editing ends.
    if (wasEditing.current && !editing) pencil.current?.focus();
    wasEditing.current = editing;
  }, [editing]);

  // Shared by both branches, so size and alignment stay the same when the line turns into the
  // field.
  const place = {
    className: styles.editor,
    "data-center": center,
    style: { fontSize: `calc(${fontSize} * var(--pt))` },
  };
  if (editing)
    return (
      <div {...place}>
        <HandleField handle={handle} save={save} leave={() => setEditing(false)} />
      </div>
    );
  return (
    <div {...place}>
      <div className={styles.line}>
        {center && <span className={styles.balance} data-testid="handle-edit-balance" />}
        <button
          type="button"
          className={styles.name}
          data-testid="handle-name"
          onClick={onTap ?? (() => setEditing(true))}
        >
          {handle ? (
            <Text verbatim maxLines={1}>{`:${handle}`}</Text>
          ) : (
            <Text maxLines={1} className={styles.placeholder}>
              {placeholder}
            </Text>
          )}
        </button>
        <IconButton
          ref={pencil}
          icon="edit"
          size={18}
          label="Edit :Handle"
          className={styles.pencil}
          data-testid="handle-edit"
          onClick={() => setEditing(true)}
        />
      </div>
    </div>
  );
}

interface HandleFieldProps {
  handle: string;
  save: (handle: string) => Promise<string | undefined>;
  /**
   * Called after an accepted save as well as on giving up, so it doesn't tell whether anything was
   * saved.
   */
  leave: () => void;
}

function HandleField({ handle, save, leave }: HandleFieldProps) {
  const lang = useLang();
  const field = useRef<HTMLInputElement>(null);
  // Taken from the handle once, so a change from outside doesn't overwrite what is being typed.
  // The field's 21 characters hold the 20 that handleForm allows and a colon typed in front.
  const [text, setText] = useState(handle);
  const [problem, setProblem] = useState<string>();
  const { busy, run } = useAction(async () => {
    // Hands over the text as typed, blanks and colon included, so tidying it is up to save. If
    // save throws, the lines below don't run and the field stays open.
    const refusal = await save(text);
    setProblem(refusal);
    if (refusal === undefined) leave();
    else field.current?.focus();
  });
  useEffect(() => {
    field.current?.focus();
    // As an unsigned number -1 is far beyond the text and is cut to its length, so the caret lands
    // at the end: behind "ann" that is 3.
    field.current?.setSelectionRange(-1, -1);
  }, []);

  function giveUp(event: KeyboardEvent): void {
    // While an input method is composing, Escape belongs to it and must not throw away the whole
    // text.
    if (event.key !== "Escape" || isComposing(event)) return;
    // Escape only ends the editing; it must not also close the page around it.
    event.stopPropagation();
    // During a save Escape does nothing here, and since the event is already stopped, the page
    // around doesn't get it either.
    if (!busy) leave();
  }

  return (
    <>
      <div className={styles.row}>
        <label className={styles.field}>
          <span aria-hidden="true">:</span>
          <input
            ref={field}
            data-testid="handle-field"
            aria-label={lang.tx("Edit :Handle")}
            aria-invalid={problem !== undefined}
            placeholder={lang.tx("YourVelmuraHandle")}
            value={text}
            maxLength={21}
            // Read-only rather than disabled, since a disabled field loses the focus.
            readOnly={busy}
            autoComplete="off"
            autoCorrect="off"
            autoCapitalize="none"
            spellCheck={false}
            enterKeyHint="done"
            onChange={(event) => setText(event.target.value)}
            onKeyDown={giveUp}
          />
        </label>
        <TipButton
          className={styles.save}
          label="Save :Handle"
          data-large
          data-testid="handle-save"
          disabled={busy}
          onClick={run}
        >
          {busy ? <ProgressRing size={18} /> : <Icon name="check" size={22} />}
        </TipButton>
        <IconButton
          icon="close"
          label="Keep the current :Handle"
          className={styles.cancel}
          data-testid="handle-cancel"
          disabled={busy}
          onClick={leave}
        />
      </div>
      {problem !== undefined && (
        <Text as="p" role="alert" className={styles.problem}>
          {problem}
        </Text>
      )}
    </>
  );
}
