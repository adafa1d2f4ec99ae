export interface UpiPayment {
  /** The UPI id of whoever is paid. */
  readonly vpa: string;
  readonly amount: string;
  readonly note: string;
}

/** Characters. Velmura's own notes are shorter, and a much longer one wouldn't fit a QR code. */
const longestNote = 80;

/** The address that a UPI app pays to. A peer has chosen the values, so none of them can be more than a value. */
export function upiLink({ vpa, amount, note }: UpiPayment): string {
  const about = note ? `&tn=${component([...note].slice(0, longestNote).join(""))}` : "";
  return `upi://pay?pa=${component(vpa)}&am=${component(amount)}&cu=INR${about}`;
}

function component(value: string): string {
  // `encodeURIComponent` throws on half a surrogate pair.
  return encodeURIComponent(value.replace(/\p{Surrogate}/gu, "\ufffd"));
}
