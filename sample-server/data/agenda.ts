interface PlannedEntry {
  /** Days from today. */
  day: number
  /** Clock times; a second day counts from the first one. */
  from: string
  to: string
  lastDay?: number
  title: string
  content: string
  customerId?: number
  /** Minutes before the start. */
  reminder?: number
  level?: string
}

/** What every salesperson has planned, from a month ago to a month ahead. */
export const plannedEntries: PlannedEntry[] = [
  ...[-28, -21, -14, -7, 0, 7, 14, 21, 28].map((day) => ({
    day,
    from: '09:00:00',
    to: '10:00:00',
    title: '部门例会',
    content: '上周出运、本周交期、客户投诉。',
    reminder: 15,
  })),
  {
    day: 0,
    from: '14:30:00',
    to: '15:30:00',
    title: '与客户视频会议：秋季新品报价',
    content: '准备报价单和样品图片，确认最小起订量。',
    customerId: 1,
    level: '3',
  },
  {
    day: 1,
    from: '00:00:01',
    to: '23:59:59',
    title: '工厂验货',
    content: '带合格样和检验标准，当天出报告。',
    level: '2',
  },
  {
    day: 3,
    from: '08:30:00',
    to: '17:30:00',
    lastDay: 6,
    title: '秋季展会',
    content: '展位 12.1 C08。样品周三发出，每天下班前汇总名片。',
    customerId: 3,
  },
  {
    day: -3,
    from: '16:00:00',
    to: '17:00:00',
    title: '核对月末对账单',
    content: '与财务核对未收款。',
  },
]
