/** What the messages are about, by their numbers on the wire. */
export const messageTypes = { system: 1, approval: 2, announcement: 5, reminder: 6 }

interface PastNotice {
  type: number
  moduleId: number
  from: string
  title: string
  content: string
  /** How many days ago. */
  days: number
}

/** What everybody gets. */
export const notices: PastNotice[] = [
  {
    type: messageTypes.system,
    moduleId: 0,
    from: '系统',
    title: '系统将于周六 22:00 维护',
    content: '维护大约需要两个小时，期间无法登录。请提前保存正在编辑的单据。',
    days: 1,
  },
  {
    type: messageTypes.announcement,
    moduleId: 0,
    from: '贺佳',
    title: '周五下午盘点，仓库暂停收发货',
    content:
      '周五 13:00 至 17:00 盘点，仓库暂停收发货。\n请各部门提前安排好出运和验货，并通知供应商[emoji]79[/emoji]',
    days: 2,
  },
  {
    type: messageTypes.announcement,
    moduleId: 0,
    from: '顾岚',
    title: 'Trade fair: booth 12.1 C08, please send your sample lists to Sharon by Friday',
    content: 'All product managers: samples leave the showroom next Wednesday.',
    days: 9,
  },
  {
    type: messageTypes.system,
    moduleId: 501,
    from: '系统',
    title: '产品资料已更新',
    content: '海关编码已按新税则更新，请核对常用产品：[link]t=查看产品|m=501|i=1[/link]',
    days: 16,
  },
]

/** What has become of a bill in its approval. */
export const approvalOutcomes = { waiting: '待审批', approved: '已通过审批', returned: '被退回' }
