import { choice, field, formGroup, type Field, type ModuleForms } from './form.ts'

type Kind = Parameters<typeof field>[0]

/** What the designer of a form can ask for, by the numbers that the wire has for them. */
const controls: [number: number, kind: Kind, zh: string, en: string, dictionary?: string][] = [
  [0, 'text', '默认', 'Default'],
  [1, 'text', '单行文本', 'Single line'],
  [2, 'memo', '多行文本', 'Several lines'],
  [3, 'text', '最近输入', 'Recent entries'],
  [4, 'text', '字典单选', 'One of a dictionary', 'DictCountry'],
  [5, 'text', '字典多选', 'Several of a dictionary', 'DictColor'],
  [6, 'user', '模块管理用户', 'Users managed in a module'],
  [7, 'user', '权限管理用户', 'Users managed by right'],
  [8, 'text', '客户类型', 'Customer type', 'DictCustType'],
  [9, 'text', '自动编号（只读）', 'Automatic number, fixed'],
  [10, 'decimal', '一位小数', 'One decimal'],
  [11, 'decimal', '两位小数', 'Two decimals'],
  [12, 'decimal', '三位小数', 'Three decimals'],
  [13, 'decimal', '四位小数', 'Four decimals'],
  [14, 'decimal', '五位小数', 'Five decimals'],
  [15, 'decimal', '六位小数', 'Six decimals'],
  [16, 'int', '整数', 'Whole number'],
  [17, 'image', '缩略图', 'Thumbnail'],
  [18, 'image', '原图', 'Full picture'],
  [19, 'image', '文档', 'Document'],
  [20, 'text', '子字典单选', 'One of a sub-dictionary', 'DictHaven'],
  [21, 'text', '子字典多选', 'Several of a sub-dictionary', 'DictHaven'],
  [22, 'decimal', '百分比一位小数', 'Per cent, one decimal'],
  [23, 'decimal', '百分比两位小数', 'Per cent, two decimals'],
  [24, 'decimal', '百分比三位小数', 'Per cent, three decimals'],
  [25, 'decimal', '百分比四位小数', 'Per cent, four decimals'],
  [26, 'decimal', '百分比五位小数', 'Per cent, five decimals'],
  [27, 'decimal', '百分比六位小数', 'Per cent, six decimals'],
  [28, 'text', '自动编号（可改）', 'Automatic number, editable'],
  [29, 'user', '所有用户', 'All users'],
  [30, 'user', '登录用户', 'The signed-in user'],
  [31, 'date', '日期', 'Date'],
  [32, 'date', '今天', 'Today'],
  [33, 'image', '多图卡片', 'Card of pictures'],
  [34, 'user', '授权用户', 'Users with a right'],
  [35, 'text', '序号', 'Sequence'],
  [36, 'text', '自动编号（自动生成）', 'Automatic number, made at once'],
  [37, 'image', '缩略图卡片', 'Card with a thumbnail'],
  [38, 'image', '原图卡片', 'Card with the full picture'],
  [39, 'text', '表格逗号', 'Comma-separated table'],
  [40, 'dateTime', '日期时间', 'Date and time'],
  [41, 'dateTime', '现在', 'Now'],
  [42, 'text', '子字典全选', 'All of a sub-dictionary', 'DictHaven'],
  [43, 'text', '字典顺序多选', 'Several of a dictionary in order', 'DictColor'],
  [45, 'text', '子字典顺序多选', 'Several of a sub-dictionary in order', 'DictHaven'],
  [46, 'user', '部门用户', 'Users of departments'],
  [47, 'user', '职位用户', 'Users of positions'],
  [48, 'user', '指定用户', 'Named users'],
  [49, 'date', '月日', 'Month and day'],
  [50, 'text', '弹出编辑', 'Edited in a pop-up'],
  [51, 'text', '扫码输入', 'Scanned'],
]

/** What some of the controls need to know. */
const controlStrings: Record<number, string> = {
  6: '模块|1700',
  7: '权限|170001',
  9: '自动编号|12',
  28: '自动编号|12',
  34: '权限|170001',
  36: '自动编号|12',
  46: '4;5',
  47: '4',
  48: 'linyue;XUHAN',
}
const automaticNumbers = [9, 28, 36]

const controlFields = controls.map(([number, kind, zh, en, dictionary = '']): Field =>
  field(kind, `control${number}`, zh, en, {
    dict_name: dictionary,
    control_type: number,
    control_string: controlStrings[number] ?? '',
    is_custom: true,
    precision: 0,
    group: '控件',
    ...(automaticNumbers.includes(number) && { data_type: 15 }),
    ...(dictionary === 'DictHaven' && { parent_field_name: 'control4' }),
  }),
)

/** The kinds of data by their numbers, where no column type tells more. */
const typeNames = ['是否', '文本', '整数', '小数', '日期', '图片', '备注', '长文本', '未知', '标识']
const typeFields = typeNames.map((name, number): Field =>
  field('text', `type${number}`, `类型：${name}`, `Type ${number}`, {
    sys_type: '',
    data_type: number,
    group: '类型',
  }),
)

const columnTypes = [
  'char',
  'varchar',
  'nvarchar',
  'int',
  'bigint',
  'mark',
  'decimal',
  'percentage',
  'permillage',
  'datetime',
  'bit',
  'image',
  'varchar(max)',
  'nvarchar(max)',
]
const dataTypeOf: Record<string, number> = { mark: 9, percentage: 31, permillage: 41 }
const columnFields = columnTypes.map((type): Field =>
  field('text', `column_${type.replace(/\W/g, '')}`, `列：${type}`, `Column ${type}`, {
    sys_type: type,
    data_type: dataTypeOf[type] ?? 1,
    precision: 2,
    group: '列',
  }),
)

/** Fields whose choice is a record or a user, told by their kind of data alone. */
const recordFields = [
  field('text', 'onecustomer', '客户', 'Customer', { data_type: 11, group: '记录' }),
  field('text', 'oneproduct', '产品', 'Product', { data_type: 38, group: '记录' }),
  field('text', 'oneuser', '用户', 'User', { data_type: 12, group: '记录' }),
  field('text', 'severalusers', '多个用户', 'Several users', { data_type: 40, group: '记录' }),
  choice('freechoice', '可输入的字典', 'Dictionary with free input', 'DictColor', {
    control_string: '1',
    group: '记录',
  }),
  choice('flagchoice', '是否字典', 'Yes or no as a dictionary', 'DictBoolean', {
    sys_type: 'bit',
    data_type: 6,
    group: '记录',
  }),
]

/** No definition asks for their editors: the app's own pages do. */
const pageFields = [
  field('text', 'byKey', '选项（键）', 'Option by key', { group: '页面' }),
  field('text', 'byText', '选项（文本）', 'Option by text', { group: '页面' }),
  field('text', 'toSearch', '查询文本', 'Text to search by', { group: '页面' }),
  field('dateTime', 'clock', '钟点', 'Time of day', { group: '页面' }),
  field('image', 'document', '文件', 'File', { group: '页面' }),
]

/** Wrong on purpose: the app has to make the best of them. */
const brokenFields = [
  choice('nodictionary', '缺少字典', 'Missing dictionary', 'DictNowhere', { group: '错误' }),
  field('text', 'unknowntype', '未知类型', 'Unknown type', { sys_type: 'geometry', group: '错误' }),
  field('text', 'unknowneditor', '未知编辑器', 'Unknown editor', {
    editor_Type: 'EditorType.etHologram',
    control_type: 44,
    group: '错误',
  }),
]

/** Has a field of every type, editor and control that there is. */
export const everyEditor: ModuleForms = {
  moduleId: 9001,
  module: 'every-editor',
  main: formGroup('main', { zh: '全部编辑器', en: 'Every editor' }, 900111, [
    ...typeFields,
    ...columnFields,
    ...recordFields,
    ...controlFields,
    ...pageFields,
    ...brokenFields,
  ]),
}
