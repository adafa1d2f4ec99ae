import type { PageProps } from "#core/pages.ts";
import { useApp } from "#ui/app-scope.tsx";
import { copyText } from "#ui/copy-text.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { SurfaceCard } from "#ui/elements/cards.tsx";
import { VelmuraQr } from "#ui/elements/codes/velmura-qr.tsx";
import { verbatim, type Words } from "#ui/language/lang.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { ExpandableText } from "#ui/text/expandable-text.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import type { HeldShare } from "./pieces.ts";
import styles from "./recovery-screens.module.css";
import { encodeShare } from "./recovery-share.ts";

/** The pieces of other people's keys that the user keeps for them. */
export function HeldSharesScreen() {
  const held = useApp(({ recovery }) => recovery.pieces.heldShares);
  return (
    <SettingsFrame title="Recovery pieces I hold">
      <div className={styles.page}>
        <SurfaceCard inset={16}>
          <ExpandableText text="Someone trusted you with a piece of their recovery key. Show it — or send it — only when they ask you themselves, ideally in person or on a call you can see them on. A piece alone reveals nothing, but pieces together are the key to their Velmura." />
        </SurfaceCard>
        {held.length === 0 ? (
          <div className={styles.centre}>
            <Text as="p">Nothing held right now.</Text>
          </div>
        ) : (
          <ListPanel>
            {held.map((piece) => (
              <HeldRow key={`${piece.from} ${piece.fp}`} piece={piece} />
            ))}
          </ListPanel>
        )}
      </div>
    </SettingsFrame>
  );
}

function HeldRow({ piece }: { piece: HeldShare }) {
  const here = usePlace();
  const { pieces } = here.app.recovery;
  const owner = useApp(() => pieces.ownerOf(piece));
  const show = useAction(async () => {
    const title: Words = ["Piece {0} for {1}", piece.i, owner];
    const text = encodeShare(piece);
    const answer = await showVelmuraSheet<{ text: string }, "delete">(here, PieceSheet, { text }, { title });
    if (answer === "delete") await pieces.deleteHeldShare(piece);
  });
  return (
    <PanelRow
      icon="key"
      title={verbatim(owner)}
      subtitle={["Piece {0} of {1} · any {2} bring them back", piece.i, piece.n, piece.t]}
      onTap={show.run}
    />
  );
}

function PieceSheet({ text, close }: { text: string } & PageProps<"delete">) {
  const here = usePlace();
  const { can, desk, device } = here.app.program.platform;
  const send = useAction(() => desk.share({ title: "Velmura recovery piece", text }));
  const copy = useAction(() => copyText(here, text, "Piece copied"));
  return (
    <div className={styles.sheet}>
      <div className={styles.centre}>
        <VelmuraQr data={text} size={220} testId="recovery-piece" />
        <Text as="p">
          {`On their new ${device.word}: Restore → Trusted contacts → Scan. Or send the text below over any channel they can read.`}
        </Text>
      </div>
      <VelmuraButtonBar>
        <VelmuraButton label="Copy" icon="contentCopy" onPressed={copy.run} />
        {can.share && <VelmuraButton label="Send" icon="share" kind="secondary" onPressed={send.run} />}
        <VelmuraButton
          label="Delete this piece"
          icon="delete"
          kind="danger"
          onPressed={() => close("delete")}
        />
      </VelmuraButtonBar>
    </div>
  );
}
