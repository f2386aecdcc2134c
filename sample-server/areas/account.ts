/*
 * Answers calls about users and their accounts: who holds a certain right, the profile of whoever
 * is logged in, and changes of password and picture. Each entry pairs a path with the fields it
 * expects and a handler, which gets the checked body and the caller's account. A handler refuses
 * by throwing before it changes anything, so a refused call leaves the account as it was.
 */
import { call, Refusal, type Area } from '../calls.ts'
import { company, departments, positions } from '../data/company.ts'
import { authorityOf, modulesOf } from '../data/rights.ts'
import { managementScopes, manages, users, type User } from '../data/users.ts'
import type { Store } from '../store.ts'

/**
 * For 'authority/authority-users' a user's lists of rights are joined into one, so a number counts
 * whichever key it stands under.
 */
export default (store: Store): Area => ({
  'authority/authority-users': call({ tag_num: 'integer' }, ({ body }) =>
    users
      .filter((user) => Object.values(authorityOf(user)).flat().includes(body.tag_num))
      .map(({ code }) => code),
  ),

  'system/login-user': call({ size: 'integer' }, ({ body, account: { user } }) => ({
    company_name: company.name.zh,
    organize_name: departments.find(({ id }) => id === user.departmentId)?.name.zh ?? '',
    position_name: positions[user.position].name.zh,
    personal_name: user.name,
    e_name: user.englishName,
    address: company.address.zh,
    phone: user.phone,
    mobile: user.mobile,
    email: user.email,
    qq: '',
    msn: '',
    aliww: '',
    skype: '',
    summary: '',
    avatar_url: avatarAddress(user, body.size),
    is_admin: user.role === 'administrator',
    ui_scheme_id: user.schemeId,
    modules: modulesOf(user.role).join(','),
    authority: authorityOf(user),
    ...managementScope(user),
  })),

  'system/change-password': call(
    { old_password: 'text', new_password: 'text' },
    ({ body, account }) => {
      // Has to come before `setPassword`, which draws a new salt and overwrites the hash the old
      // password is compared with.
      if (!account.hasPassword(body.old_password)) {
        throw new Refusal(403, { zh: '原密码错误', en: 'The old password is wrong' })
      }
      account.setPassword(body.new_password)
    },
  ),

  'system/change-avatar': call({ file_guid: 'text' }, ({ body, account }) => {
    const file = store.files.get(body.file_guid)
    // An unknown guid gives no file, and `?.` sends that case the same way as a file of another
    // type: "image/png" passes, "application/pdf" gets the 404.
    if (!file?.type.startsWith('image/')) {
      throw new Refusal(404, { zh: '没有这张图片', en: 'There is no such picture' })
    }
    // Only the guid is kept, so the picture must have been uploaded to the store before this call.
    account.avatarGuid = file.guid
  }),
})

/**
 * The address names the user and the size but not the picture, so it stays the same when the user
 * changes the picture.
 */
export function avatarAddress({ code }: User, size: number): string {
  return `/file/image/avatar?user_code=${code}&avatar_size=${size}`
}

/**
 * `manage_type` is a position in `managementScopes`, so reordering that list changes the numbers
 * sent to the app. The rights of the managed users are added only if `user.managed` has entries;
 * for others the object stays empty, even when `manage_user` lists people.
 */
function managementScope(user: User) {
  const managed = users.filter((other) => other !== user && manages(user, other))
  return {
    manage_type: managementScopes.indexOf(user.scope),
    manage_user: managed.map(({ code, name, englishName }) => ({
      op_code: code,
      op_name: name,
      e_name: englishName,
      is_show: 1,
    })),
    manage_user_module: user.managed.length
      ? Object.fromEntries(managed.map((other) => [other.code, authorityOf(other)]))
      : {},
  }
}
