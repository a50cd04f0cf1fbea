/** The local odometer of AI usage, ready to be painted. */
export interface VantormeterView {
  empty: boolean;
  explain: string;
  hint: string;
  lead: string;
  emptyCaption: string;
  turnsLabel: string;
  totalLabel: string;
  inputLabel: string;
  outputLabel: string;
  /** Empty when nothing is counted. */
  sinceLabel: string;
  periodCaption: string;
  /** Empty when every turn was measured. */
  usageNote: string;
  providers: MeterProviderRow[];
}

export interface MeterProviderRow {
  id: string;
  name: string;
  reported: boolean;
  percentLabel: string;
  /** 0 to 100, for the bar. */
  percent: number;
  turnsCaption: string;
  detailCaption: string;
  models: { id: string; label: string; caption: string }[];
}
