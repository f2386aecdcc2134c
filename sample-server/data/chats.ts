/*
 * Makes the chat history with which the sample server starts: groups, one very long conversation
 * between two users, and a few short recent talks. `makePastMessages` joins the conversation and
 * the talks into one list sorted by time. Times are counted back from the `now` it is given, while
 * a fixed seed chooses the words. Groups are referred to by number and people by user code, so
 * both must match the records they point to.
 */
import { products } from './products.ts'
import { Random } from './random.ts'

export interface ChatGroup {
  /**
   * Stands in `PastMessage.between` when a message goes to the group.
   */
  id: number
  name: string
  /** The code of the user who made it. */
  createdBy: string
  /**
   * May be empty, as in the third group.
   */
  announcement: string
  /**
   * User codes, the maker's own among them; the senders in `recentTalks` are members of the group
   * they write to.
   */
  members: string[]
}

export const chatGroups: ChatGroup[] = [
  {
    id: 1,
    name: '出运协调群',
    createdBy: 'caijing',
    announcement:
      '每周四 17:00 前报下周出运计划。截关前一天必须确认箱单、发票和报关资料，变更请在群里说明。',
    members: ['caijing', 'dongli', 'demo', 'linyue', 'chenbo', 'warehouse', 'buyer'],
  },
  {
    id: 2,
    name: '业务中心',
    createdBy: 'demo',
    announcement: '周一 9:00 例会，请提前更新各自的客户跟进。',
    members: ['demo', 'linyue', 'xuhan', 'fangzhi', 'maoyi', 'chenbo', 'tangxin', 'jiangnan'],
  },
  {
    id: 3,
    name: '秋季展会筹备',
    createdBy: 'boss',
    announcement: '',
    members: ['boss', 'demo', 'shixuan', 'hejia'],
  },
]

/** The picture in one of the messages. */
export const chatPictureGuid = '5d0c7f9e-2b1a-4c58-a1f4-chat00000001'

export interface PastMessage {
  /** The users' codes, or the group's number. */
  between: readonly [string, string] | number
  /**
   * One of the two in `between`, or a member of the group.
   */
  from: string
  /**
   * Plain text with marks in square brackets for emoji, images and links; the parts inside an
   * image or link are divided by bars.
   */
  text: string
  time: number
}

const minute = 60_000
const hour = 60 * minute

/**
 * Picked by seeded draws, so adding or moving an entry can change the whole long conversation.
 */
const remarks = [
  '好的',
  '收到，谢谢',
  '稍等，我查一下',
  '工厂说下周三可以交货',
  '客户要求提前一周出运，来得及吗？',
  '报价单已经发给客户了',
  '样品今天寄出，快递单号稍后发你',
  '这个单价含税吗？',
  '含税，开票 13 个点',
  '包装要改成彩盒，每箱 24 个',
  '外箱唛头客户还没有确认',
  '验货约在周五上午，QC 已经安排好了',
  '没问题[emoji]13[/emoji]',
  '辛苦了[emoji]79[/emoji]',
  '客户回复了，接受这个价格[emoji]105[/emoji]',
  '汇率又跌了，新报价按 7.1 算吧',
  '订舱确认书收到了，截关是 18 号',
  '定金今天到账，可以下采购单了',
  '图纸我放到文件库里了',
  'The buyer asked for the test report again. Can you send me the latest one?',
  '工厂反馈这批料要补货，交期可能晚三天，我先跟客户打个招呼，你那边催一下，有消息马上告诉我。',
]

/** Two years of one working day after the other. */
function longConversation(now: number): PastMessage[] {
  // The fixed seed repeats the same conversation at each start. The draws below share this one
  // generator, so their order is part of the result.
  const random = new Random(13)
  const between = ['demo', 'buyer'] as const
  let time = now - 9 * minute
  // Runs from the newest message to the oldest.
  const messages = Array.from({ length: 10_000 }, (_, index) => {
    const remark = random.pick(remarks)
    // Drawn even when the text does not use it; drawing only when needed would shift the later
    // draws.
    const { name } = random.pick(products)
    // Messages 0, 5, 10 and so on name a product before the remark.
    const text = index % 5 ? remark : `${name.zh}：${remark}`
    const message = { between, from: random.pick(between), text, time }
    // Four gaps in five are minutes, the others hours. That averages about 111 minutes, so 10,000
    // messages reach back some 770 days.
    time -= random.next() < 0.8 ? random.between(1, 6) * minute : random.between(2, 16) * hour
    return message
  })
  // Puts the oldest first.
  return messages.toReversed()
}

/**
 * The talks stand from oldest to newest; their times are added in `makePastMessages`.
 */
const recentTalks: Pick<PastMessage, 'between' | 'from' | 'text'>[][] = [
  [
    { between: 3, from: 'hejia', text: '展位图纸出来了，大家看看还缺什么。' },
    { between: 3, from: 'shixuan', text: '样品清单我周五前给。' },
    { between: 3, from: 'boss', text: '海报要突出新品，费用控制在预算内。' },
  ],
  [
    { between: ['demo', 'accountant'], from: 'accountant', text: '上个月的水单还差两张。' },
    { between: ['demo', 'accountant'], from: 'demo', text: '好的，下午补给你。' },
  ],
  [
    {
      between: ['demo', 'shixuan'],
      from: 'shixuan',
      text: `新品打样好了，看下效果 [image]${chatPictureGuid}|新品样图.svg[/image]`,
    },
    { between: ['demo', 'shixuan'], from: 'demo', text: '颜色再浅一点更好[emoji]32[/emoji]' },
  ],
  [
    { between: 2, from: 'linyue', text: '德国客户确认了新的交期。' },
    { between: 2, from: 'demo', text: '太好了，把合同改一下。' },
    { between: 2, from: 'maoyi', text: '已经改好，等审批。' },
  ],
  [
    {
      between: ['demo', 'linyue'],
      from: 'linyue',
      text: '麻烦审批一下：[link]t=销售合同|m=1700|i=2990[/link]',
    },
    { between: ['demo', 'linyue'], from: 'linyue', text: '客户在等回签件[emoji]83[/emoji]' },
  ],
  [
    { between: 1, from: 'dongli', text: '本周五有两个柜，箱单请今天给我。' },
    { between: 1, from: 'warehouse', text: '货已经备好，随时可以装柜。' },
    { between: 1, from: 'caijing', text: '提单样本发到大家邮箱了，请核对。' },
  ],
]

/** What was said before the server started, the oldest first. */
export function makePastMessages(now: number): PastMessage[] {
  // With six talks the first begins 30 hours before `now` and the last 5 hours before; messages
  // within a talk are 4 minutes apart.
  const talks = recentTalks.flatMap((talk, index) =>
    talk.map((message, place) => ({
      ...message,
      time: now - (recentTalks.length - index) * 5 * hour + place * 4 * minute,
    })),
  )
  // The long conversation runs up to 9 minutes before `now` and so overlaps the talks, which is
  // why joining them is not enough and a sort is needed.
  return [...longConversation(now), ...talks].toSorted((a, b) => a.time - b.time)
}
