/*
 * Gathers recovery pieces by scan, paste or typing and turns them back into the words. Text from
 * each way goes through add, which refuses what can't be read or doesn't fit, and then through
 * combine, which sets the new list and tries to join it once there are enough. Removing a piece
 * goes straight to combine. A successful join ends the page by handing the words to close.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { scanCode } from "#ui/scan/scan-code.ts";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./recovery-screens.module.css";
import { decodeShare, mnemonicFromShares, type RecoveryShare } from "./recovery-share.ts";
import { HeadedCard, Problem } from "./screen-parts.tsx";

/** Collects pieces until they give the words, and closes with those. Nothing is stored. */
export function ShareRecoverScreen({ close }: PageProps<string>) {
  const here = usePlace();
  const { desk } = here.app.program.platform;
  const lang = useLang();
  const [pieces, setPieces] = useState<readonly RecoveryShare[]>([]);
  const [typed, setTyped] = useState("");
  const [problem, setProblem] = useState<Words>();

  function add(text: string): void {
    // An unreadable text and a piece that doesn't fit both stop here with a message, and typed
    // text stays in its field to be mended. The field is emptied only once a piece is taken.
    const piece = decodeShare(text);
    const refusal = piece ? misfit(piece, pieces) : "That is not a Velmura recovery piece.";
    setProblem(refusal);
    if (!piece || refusal) return;
    setTyped("");
    combine([...pieces, piece]);
  }

  /** Tries the pieces together, also when one was removed: it may have been all that kept the others from fitting. */
  function combine(all: readonly RecoveryShare[]): void {
    // Set before the count is looked at, so that the chips and the title also follow a removal
    // that leaves too few pieces.
    setPieces(all);
    setProblem(undefined);
    // With a need of 3, two pieces only wait. A third is tried, and if that fails, a fourth is
    // tried together with the other three.
    if (all.length < needOf(all)) return;
    const words = mnemonicFromShares(all);
    if (words) close(words);
    else
      setProblem(
        "These pieces do not add up to a key. Check that they all come from the same person and try again.",
      );
  }

  const paste = useAction(async () => {
    const text = (await desk.paste()).trim();
    if (text === "") setProblem("Nothing to paste.");
    else add(text);
  });

  const scan = useAction(async () => {
    const text = await scanCode(here);
    // A scan may give nothing, and the page may have gone meanwhile. Either way the pieces stay as
    // they were.
    if (text !== undefined && !here.gone) add(text);
  });

  return (
    <PageScaffold column="words" appBar={<VelmuraAppBar title="Trusted contacts" home={false} />}>
      <div className={styles.column}>
        <HeadedCard icon="people" title={["{0} of {1} pieces", pieces.length, needOf(pieces)]}>
          <Text as="p">
            Ask the people you chose to open Settings → Security → Recovery pieces I hold and show you their
            piece. Scan it here, or paste the text if they sent it to you.
          </Text>
        </HeadedCard>
        {pieces.length > 0 && (
          <ul className={styles.chips}>
            {pieces.map((piece) => (
              <li key={piece.d}>
                <Text slots={[piece.i, piece.n]}>{"Piece {0} of {1}"}</Text>
                <IconButton
                  icon="close"
                  size={16}
                  label={lang.tx("Remove piece {0}", piece.i)}
                  onClick={() => combine(pieces.filter((one) => one !== piece))}
                />
              </li>
            ))}
          </ul>
        )}
        <VelmuraButton label="Scan a piece" icon="qrCodeScanner" onPressed={scan.run} />
        <div className={styles.paste}>
          <TextField
            name="Recovery piece"
            hint="Or paste a piece (starts with VLMS1.)"
            value={typed}
            onChange={setTyped}
            onEnter={() => add(typed)}
            minLines={2}
            maxLines={4}
            autofocus
            plain
          />
          <IconButton icon="contentPaste" label="Paste" onClick={() => paste.run()} />
        </div>
        <VelmuraButton label="Add this piece" kind="secondary" onPressed={() => add(typed)} />
        <Problem text={problem} />
      </div>
    </PageScaffold>
  );
}

/**
 * The first piece says how many are needed. With none added yet 2 stands in, so the title begins
 * at 0 of 2 and turns to 1 of 3 after a piece whose t is 3.
 */
function needOf([first]: readonly RecoveryShare[]): number {
  return first?.t ?? 2;
}

/**
 * As a new piece is held against all that were added, the list keeps to one fp and has no d twice.
 * The list keys rely on the latter.
 */
function misfit(piece: RecoveryShare, added: readonly RecoveryShare[]): Words | undefined {
  if (added.some(({ fp }) => fp !== piece.fp)) {
    return "That piece belongs to a different key than the ones you already added.";
  }
  return added.some(({ d }) => d === piece.d) ? ["You already added piece {0}.", piece.i] : undefined;
}
