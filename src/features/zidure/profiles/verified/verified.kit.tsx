/*
 * Renders the badges and the states of a verification request from made-up data, without asking
 * the service for anything.
 */
import { useAppState } from "#ui/app-scope.tsx";
import { VerifiedBadge } from "./verified-badge.tsx";
import { VerifyStatus } from "./verify-sheet.tsx";

export function Badges() {
  return (
    <div style={{ display: "flex", gap: 12 }}>
      <VerifiedBadge kind="person" size={28} tappable />
      <VerifiedBadge kind="business" size={28} tappable />
      <VerifiedBadge kind="person" size={16} ring />
      <VerifiedBadge kind="business" size={15} ring />
    </div>
  );
}

export function GetVerified() {
  const { clock } = useAppState();
  const code = "VLM-ABCDEFGH23456723";
  // Waits on the app's clock and sends nothing, so the form can be seen while it is busy. In the
  // samples below it is the declined one that leads to this form.
  const onAsk = () => clock.sleep(800);
  const page = "https://ana.example/about";
  return (
    <div style={{ display: "grid", gap: 16, gridTemplateColumns: "repeat(auto-fit, minmax(280px, 1fr))" }}>
      {[
        { verified: "business", until: 1_804_000_000 },
        { request: { state: "pending", proof: page } },
        { request: { state: "declined", note: "The code wasn't there." } },
      ].map((status) => (
        <VerifyStatus key={JSON.stringify(status)} status={status} code={code} onAsk={onAsk} />
      ))}
    </div>
  );
}
